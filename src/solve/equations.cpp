#include "solve/equations.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "solve/sizes.h"

namespace vx {

namespace {

/// The largest term(i), side by side: one maximum would wait for each comparison.
template <class Term> double largest(std::int64_t count, Term&& term)
{
    double lanes[4] = {};
    const auto raise = [&](int lane, std::int64_t i) {
        const double value = term(i);
        lanes[lane] = value > lanes[lane] ? value : lanes[lane];
    };
    std::int64_t i = 0;
    for (; i + 4 <= count; i += 4)
        for (int lane = 0; lane < 4; ++lane) raise(lane, i + lane);
    for (; i < count; ++i) raise(0, i);
    return std::max({lanes[0], lanes[1], lanes[2], lanes[3]});
}

} // namespace

Equations::Equations(const System& system)
    : system_(system), parts_(vx::parts(system.matrix.type)), shift_(parts_ - 1), product_(system.matrix, system.options.transposed, system.options.threads)
{
}

/// Rounding is all that is left of equations whose exact terms are 0. It shrinks with each step: far less remains than what rounds off elsewhere. Long
/// solutions, whose terms are much larger than b, excuse nothing.
Quality Equations::look(const double* b, const double* x, double* residual, double* sizes)
{
    constexpr double noise = 1e-19, much = 1e4;
    Quality result;
    product_.residual(1, x, b, residual, &result.given, sizes);
    if (!std::isfinite(result.given.backward)) return result;
    const double* const factor = units().equation.data();
    const double* const row_sum = units().row_sum.data();
    result.fitted.right_side = largest(length(), [=, this](std::int64_t i) { return std::abs(b[i]) * factor[i >> shift_]; });
    const double of_x = noise * norm(x), of_b = noise * much * result.fitted.right_side;
    for (std::int64_t i = 0, n = system_.analysis.n; i < n; ++i) sizes[i] += std::min(of_x * row_sum[i], of_b / factor[i]);
    measure(residual, sizes, result.fitted);
    result.backward = largest(length(), [=, this](std::int64_t i) { return residual[i] == 0 ? 0 : std::abs(residual[i]) / sizes[i >> shift_]; });
    return result;
}

void Equations::measure(const double* residual, const double* sizes, Fit& fitted)
{
    const double* const factor = units().equation.data();
    fitted.residual = largest(length(), [=, this](std::int64_t i) { return std::abs(residual[i]) * factor[i >> shift_]; });
    fitted.terms = largest(system_.analysis.n, [=](std::int64_t i) { return sizes[i] * factor[i]; });
}

double Equations::norm(const double* x)
{
    const double* const factor = units().unknown.data();
    return largest(length(), [=, this](std::int64_t i) { return std::abs(x[i]) * factor[i >> shift_]; });
}

Fit Equations::image(const double* v)
{
    std::vector<double> none(length()), product(length()), sizes(system_.analysis.n);
    Fit unused, result;
    product_.residual(1, v, none.data(), product.data(), &unused, sizes.data());
    measure(product.data(), sizes.data(), result);
    return result;
}

const Units& Equations::units()
{
    if (units_) return *units_;
    const auto find = [&] {
        Sizes sizes = fitted_to(system_.matrix);
        if (system_.options.transposed) std::swap(sizes.row, sizes.column);
        Units found{std::move(sizes.row), std::move(sizes.column), std::vector<double>(system_.analysis.n)};
        for (double& factor : found.equation) factor = 1 / factor;
        std::vector<double> one(length()), none(one.size());
        for (std::size_t i = 0; i < one.size(); i += parts_) one[i] = 1 / found.unknown[i / parts_];
        Fit unused;
        product_.residual(1, one.data(), none.data(), nullptr, &unused, found.row_sum.data());
        return std::make_shared<const Units>(std::move(found));
    };
    if (fingerprint(system_.matrix) != system_.factor.matrix) return *(units_ = find());          // a factor of older values, or of more equations
    OtherFactors& others = *system_.factor.others;
    const std::lock_guard lock(others.mutex);
    std::shared_ptr<const Units>& known = others.units[system_.options.transposed];
    if (!known) known = find();
    return *(units_ = known);
}

} // namespace vx
