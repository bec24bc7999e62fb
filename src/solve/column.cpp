#include "solve/column.h"

#include "base/vector.h"

namespace vx {

namespace {

constexpr double largest_condition = 1e11;              // beyond it, what a factor with replaced pivots says of x means nothing

} // namespace

Column::Column(Acceptance& rule, const double* b, double* x, bool excuses, bool creeps)
    : change(rule.length()), rule_(rule), b_(b), x_(x), length_(rule.length()), creeps_(creeps), excuses_(excuses), best_(rule.length())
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
    const Fit& fit = rule_.look(b_, x_);
    now_.excess = rule_.excess(b_, x_, excuses_);
    now_.backward = fit.backward;                       // less what was excused
    now_.fit = rule_.in_fitted_units(b_);
    now_.norm = rule_.norm(x_);
}

double Column::distance(const Quality& x) const
{
    constexpr double rounding = 1e-15;                  // beside the largest terms
    const double error = condition_ * std::max(x.fit.residual - rounding * x.fit.terms, 0.) / x.norm;
    return std::max(rule_.distance(x.excess, x.fit, error), creeps_ ? x.backward / rounding_left : 0);
}

void Column::keep()
{
    least_ = now_;
    copy(length_, x_, best_.data());
}

bool Column::correct()
{
    constexpr double much = 100, much_of_x = 0.01, largest_error = 1e-5, near = 1e3;
    const Fit before = now_.fit;
    const bool was_solution = is_accepted() || rule_.is_good_enough(b_);
    const double size = rule_.norm(change.data());
    for_each_index(length_, [=, dx = change.data(), x = x_](std::int64_t i) { x[i] += dx[i]; });
    look();
    const double condition = size / (before.residual + now_.fit.residual);  // at least: the matrix makes no more than that of the change
    if (was_solution && size > much * before.terms && condition > largest_condition) {
        is_singular_ = true;
        restore();
        return false;
    }
    condition_ = std::max(condition_, condition);
    const double gain = least_.backward / now_.backward - 1;               // the last correction / all that are to come, if they go on to shrink like this
    if (gain > -0.5 && now_.excess < near)              // else it led away, or much is missing anyway
        creeps_ = now_.backward > rounding_left && rule_.has_moved(best_.data(), x_, std::min(gain * largest_error, much_of_x));
    const bool improves = distance() < distance(least_) / 2;
    if (distance() < distance(least_)) keep();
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
    const double noise = rounding * now_.fit.terms;
    if (!(rule_.norm(x_) > much * rule_.norm(shorter))) return;
    copy(length_, shorter, x_);
    look();
    if (!is_accepted() || now_.fit.residual > noise) return restore();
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
    least_ = now_;
}

} // namespace vx
