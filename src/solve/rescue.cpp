#include "solve/rescue.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <optional>
#include <utility>

#include "base/vector.h"
#include "solve/second_factor.h"
#include "solve/sizes.h"

namespace vx {

namespace {

constexpr Patience thorough{20, 20, 1}, quick{5, 2, 0.5};

/// Many pivots were replaced, or none although they may have been tiny.
bool may_be_spoiled(const Factor& factor)
{
    return factor.reserve && (factor.summary.perturbed > thorough.steps || !has_matching(factor.type));
}

} // namespace

Rescue::Rescue(const Matrix& matrix, const Analysis& analysis, const Factor& factor, const SolveOptions& options, const Standard& standard,
               Product& product)
    : matrix_(matrix), factor_(factor), transposed_(options.transposed),
      complex_(is_complex(matrix.type)), n_(analysis.n), length_(complex_ ? 2 * n_ : n_), standard_(standard), product_(product),
      hopeless_(was_hopeless(factor)), may_be_spoiled_(!hopeless_ && may_be_spoiled(factor)), sizes_(n_), r_(length_),
      solve_([&](const double* in, double* out) { solve(analysis, factor, options, 1, in, out); }),
      solve_both_([&](double* x) { solve(analysis, factor, options, 2, x, x); })
{
}

int Rescue::improve(const double* b, double* x, Fit& fit, const std::function<bool(const double* b, double* x, Fit& fit)>& turn)
{
    const int rounds = hopeless_ && !standard_.is_useless(fit) && !can_mend() ? 0 : 4;
    Best best(standard_, length_, 1);
    int steps = 0;
    if (may_be_spoiled_ && standard_.is_useless(fit) && !can_mend() && turn(b, x, fit)) return steps;
    for (int round = 0, idle = 0; round < rounds && idle < 2 && !standard_.is_final(fit); ++round) {
        best.keep(x, &fit);
        compare(b, x, fit.backward > 1e-4 ? 1e-13 : 0, fit);        // noise has no right digits
        if (standard_.is_final(fit)) break;
        // Small equations alone are worth less time.
        const Patience patience = standard_.is_useless(fit) ? thorough : quick;
        const auto holds = [&](const double* better) {
            Fit now;
            product_.compare(1, better, b, &now);
            return standard_.holds(now);
        };
        const int taken = correct(round > 0, patience, {standard_.missing(fit), holds}, x);
        if (taken == 0) break;
        steps += taken;
        product_.compare(1, x, b, &fit);
        idle = best.is_surpassed(&fit) ? 0 : idle + 1;      // a worse x may lead to a better one
    }
    best.restore(x, &fit);
    if (!standard_.holds(fit)) compare(b, x, 1e-12, fit);
    return steps;
}

void Rescue::compare(const double* b, const double* x, double little, Fit& fit)
{
    product_.residual(1, x, b, r_.data(), &fit, sizes_.data());
    if (little == 0 || !std::isfinite(fit.backward)) return;
    if (units_.empty()) find_units();
    double residual = 0, right_side = 0, size = 0, lost = 0;        // lost: of right-hand sides whose equations are off
    for (std::int64_t i = 0; i < n_; ++i) {
        const double r = modulus(r_.data(), i), own = modulus(b, i);
        if (!standard_.may_be_noise(r, sizes_[i], own, graded_)) return;
        if (standard_.is_off(r, sizes_[i])) lost = std::max(lost, own * units_[i]);
        right_side = std::max(right_side, own * units_[i]);
        residual = std::max(residual, r * units_[i]);
        size = std::max(size, sizes_[i] * units_[i]);
    }
    if (2 * residual > right_side) return;                  // a useless factor takes anything for noise
    if (lost > 1e-24 * size) return;                        // smaller ones are rounding errors themselves
    constexpr double surely = 1e-15;        // where units differ by few orders; the test takes two solves
    if (residual <= little * size && ((moderate_ && residual <= surely * size) || is_noise()))
        fit.backward = std::min(fit.backward, ratio(residual, size));
}

bool Rescue::can_mend()
{
    const std::lock_guard lock(factor_.reserve->mutex);
    std::optional<bool>& mended = factor_.reserve->mended[transposed_];
    if (!mended) {
        const std::vector<double> b = random_signs(length_);
        std::vector<double> x(length_);
        Fit before, after;
        solve_(b.data(), x.data());
        product_.residual(1, x.data(), b.data(), r_.data(), &before);
        correct(false, quick, {0.001, {}}, x.data());
        product_.compare(1, x.data(), b.data(), &after);
        mended = after.residual < 0.01 * std::min(before.residual, before.right_side);
    }
    return *mended;
}

bool Rescue::is_noise() const
{
    Buffer<double> both(2 * length_);                       // which share a pass over the factor
    double *const change = both.data(), *const error = change + length_;
    copy(length_, r_.data(), change);
    std::vector<double> likely(n_);
    std::uint32_t random = 1;
    constexpr int tries = 8;
    constexpr double lucky = 100;
    const std::int64_t few = 1 + n_ / 1000;                 // unknowns in which errors cancelled out at once
    for (int k = 0; k < tries; ++k) {
        for (std::int64_t i = 0; i < length_; ++i) {
            error[i] = random_error(random) * sizes_[i >> int(complex_)];
        }
        if (k == 0) solve_both_(change);
        else solve_(error, error);
        double most = 0, usual = 0;
        std::int64_t unlikely = 0;
        for (std::int64_t i = 0; i < n_; ++i) {
            const double own = modulus(change, i);
            likely[i] = std::max(likely[i], standard_.rounding() * modulus(error, i));
            unlikely += !(own <= lucky * likely[i]);
            most = std::max(most, own * weights_[i]);
            usual = std::max(usual, likely[i] * weights_[i]);
        }
        if (!(most <= usual) || unlikely > few) return false;
        if (unlikely == 0) return true;
    }
    return false;
}

void Rescue::find_units()
{
    Sizes sizes = fitted_sizes(matrix_, factor_);
    if (transposed_) std::swap(sizes.row, sizes.column);
    units_ = std::move(sizes.row);
    for (double& unit : units_) unit = 1 / unit;
    const auto [least, largest] = std::ranges::minmax(units_);
    moderate_ = largest < 1e8 * least;
    graded_ = !(largest < 1e30 * least);
    weights_ = std::move(sizes.column);
}

int Rescue::correct(bool weighted, Patience patience, const Goal& goal, double* x)
{
    for (std::int64_t i = 0; i < n_; ++i)
        if (!weighted || !(sizes_[i] > 0)) sizes_[i] = 1;
    const auto shrink = [this](double* v) {
        for_each_index(length_, [v, size = sizes_.data(), shift = int(complex_)](std::int64_t i) { v[i] /= size[i >> shift]; });
    };
    const auto multiply = [&](const double* in, double* out) {
        product_.multiply(1, in, out);
        shrink(out);
    };
    const auto precondition = [&](const double* in, double* out) {
        for_each_index(length_, [=, size = sizes_.data(), shift = int(complex_)](std::int64_t i) { out[i] = in[i] * size[i >> shift]; });
        solve_(out, out);
    };
    shrink(r_.data());
    return correct_by_gmres(complex_, n_, multiply, precondition, patience, goal, r_.data(), x);
}

} // namespace vx
