#include "solve/column.h"

#include "base/vector.h"

namespace vx {

namespace {

constexpr double largest_condition = 1e11;              // beyond it, what a factor with replaced pivots says of x means nothing

} // namespace

Column::Column(Acceptance& rule, const double* b, double* x, bool excuses)
    : change(rule.length()), rule_(rule), b_(b), x_(x), length_(rule.length()), excuses_(excuses), best_(rule.length())
{
}

void Column::begin(const System& system)
{
    rule_.use(system);
    look();
    keep();
}

void Column::look()
{
    rule_.look(b_, x_);
    excess_ = rule_.excess(b_, x_, excuses_);
    fit_ = rule_.in_fitted_units(b_);
    distance_ = rule_.distance(excess_, fit_);
}

void Column::keep()
{
    least_ = distance_;
    copy(length_, x_, best_.data());
}

bool Column::correct()
{
    constexpr double much = 100;
    const Fit before = fit_;
    const bool was_solution = is_accepted() || rule_.is_good_enough(b_);
    const double size = rule_.norm(change.data());
    for_each_index(length_, [=, dx = change.data(), x = x_](std::int64_t i) { x[i] += dx[i]; });
    look();
    const double condition = size / (before.residual + fit_.residual);      // at least: the matrix makes no more than that of the change
    if (was_solution && size > much * before.terms && condition > largest_condition) {
        is_singular_ = true;
        restore();
        return false;
    }
    const bool improves = distance_ < least_ / 2;
    if (distance_ < least_) keep();
    return improves;
}

void Column::look_for_null_vector(const double* v)
{
    constexpr double rounding = 1e-14;
    const Fit fit = rule_.image(v);
    is_singular_ |= fit.terms > 0 && fit.residual < rounding * fit.terms;
}

void Column::shorten(const double* shorter)
{
    constexpr double much = 10, rounding = 1e-14;
    const double noise = rounding * fit_.terms;
    if (!(rule_.norm(x_) > much * rule_.norm(shorter))) return;
    copy(length_, shorter, x_);
    look();
    if (!is_accepted() || fit_.residual > noise) return restore();
    is_singular_ = true;
    keep();
}

void Column::restore()
{
    copy(length_, best_.data(), x_);
    look();
    if (!is_accepted() && !excuses_) {
        excuses_ = true;
        look();
    }
    least_ = distance_;
}

} // namespace vx
