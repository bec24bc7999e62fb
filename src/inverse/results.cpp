#include "inverse/results.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "factor/summary.h"
#include "inverse/schur.h"
#include "solve/second_factor.h"
#include "solve/sizes.h"
#include "solve/solve.h"
#include "sparse/product.h"
#include "sparse/values.h"

namespace vx {

namespace {

/// Solves equations with random solutions, in order to see how well a factor F fits its matrix A.
class Trial {
public:
    Trial(const Matrix& matrix, const Analysis& a, const Factor& factor, int threads)
        : a_(a), factor_(factor), threads_(threads), parts_(parts(matrix.type)), leading_(a.n - a.plan.schur),
          single_(factor.options.single_precision), product_(matrix, false, threads), x_(size(a.n)), b_(size(a.n)), rest_(size(a.n)),
          terms_(a.n), sizes_(all_equal(a.n, 1))
    {
        if (factor.scaling)
            for (int i = 0; i < a.n; ++i) {
                sizes_.row[i] /= factor.scaling->row[i];
                sizes_.column[i] /= factor.scaling->column[i];
            }
        const int passes = !factor.scaling ? 6 : a.plan.schur > 0 ? 1 : 0;      // it leaves out the Schur equations
        fit_sizes(sizes_, matrix, passes);
    }

    /// The logarithms of both determinants differ by about the trace of F⁻¹·A - I. That may also be large when A is nearly singular, but
    /// then the equations hold.
    bool has_determinant()
    {
        const double noise = single_ ? 1e-6 : 1e-13, misfit = solve_random();
        const bool fits = misfit <= noise && factor_.summary.perturbed == 0;
        return fits || off_ <= (single_ ? 1e-2 : 1e-5);
    }

    /// Whether the last equations of A·(y, x) = (0, S·x) hold, too.
    bool has_schur()
    {
        choose(leading_, a_.n);
        product_.multiply(1, x_.data(), b_.data());
        for (std::size_t i = 0; i < size(leading_); ++i) b_[i] = -b_[i];
        solve_leading();
        std::fill_n(b_.data(), size(leading_), 0.0);
        multiply_by_schur(a_, factor_, &x_[size(leading_)], &b_[size(leading_)]);
        return misfit(a_.n) <= (single_ ? 1e-4 : factor_.summary.perturbed > 0 ? 1e-8 : 1e-10);
    }

private:
    std::size_t size(int equations) const { return std::size_t(equations) * parts_; }

    /// Solves A·y = A·x for the unknowns that were eliminated; returns the misfit.
    double solve_random()
    {
        choose(0, leading_);
        product_.multiply(1, x_.data(), b_.data());
        const Buffer<double> exact(x_);
        solve_leading();
        double trace = 0, square = 0;
        for (std::size_t i = 0; i < size(leading_); ++i) {
            const double unit = sizes_.column[i / parts_], change = (x_[i] - exact[i]) * unit;
            trace += change * exact[i] * unit;
            square += change * change;
        }
        off_ = std::abs(trace) + std::sqrt(square);
        return misfit(leading_);
    }

    /// Random signs, in the units of the unknowns; the others are 0.
    void choose(int first, int end)
    {
        std::uint64_t random = 1;
        std::fill_n(x_.data(), x_.size(), 0.0);
        for (std::size_t i = size(first); i < size(end); ++i) {
            random = random * 6364136223846793005 + 1442695040888963407;
            x_[i] = (random >> 63 ? 1 : -1) / sizes_.column[i / parts_];
        }
    }

    void solve_leading()
    {
        solve(a_, factor_, {.threads = threads_}, 1, b_.data(), rest_.data());
        std::copy_n(rest_.data(), size(leading_), x_.data());
    }

    /// The largest residual of the first equations in relation to their terms. Those of small terms hold little but errors of others.
    double misfit(int equations)
    {
        Fit all;
        product_.residual(1, x_.data(), b_.data(), rest_.data(), &all, terms_.data());
        double result = 0;
        for (int i = 0; i < equations; ++i) {
            const double rest = parts_ == 1 ? std::abs(rest_[i]) : std::hypot(rest_[2 * i], rest_[2 * i + 1]);
            if (!std::isfinite(rest)) return std::numeric_limits<double>::infinity();
            result = std::max(result, rest / std::max(terms_[i], sizes_.row[i]));
        }
        return result;
    }

    const Analysis& a_;
    const Factor& factor_;
    const int threads_, parts_, leading_;
    const bool single_;
    Product product_;
    Buffer<double> x_, b_, rest_, terms_;
    Sizes sizes_;
    double off_ = 0;                            // about the trace
};

bool seems_right(const Matrix& matrix, const Analysis& a, const Factor& factor, int threads)
{
    const bool has_schur = a.plan.schur > 0;
    // Nothing grew where pivots are of similar sizes.
    if (has_even_pivots(factor, factor.determinant ? *factor.determinant : determinant(a, factor), has_schur ? 1e-5 : 1e-7)) return true;
    Trial trial(matrix, a, factor, threads);
    return (!factor.determinant || trial.has_determinant()) && (!has_schur || trial.has_schur());
}

} // namespace

bool mend_results(const Matrix& matrix, const Analysis& analysis, Factor& factor, int threads)
{
    const int schur = analysis.plan.schur;
    if ((!factor.determinant && schur == 0) || is_positive(factor.type) || factor.files || factor.options.only_marked) return true;
    if (seems_right(matrix, analysis, factor, threads)) return true;
    const auto other = factorize_again(matrix, analysis, factor, threads, {.perturbation = 13, .least = 0});   // small pivots: it is nearly singular
    if (!other || !other->even) return false;
    if (factor.determinant) factor.determinant = other->factor.determinant;
    if (schur > 0) replace_schur(analysis, factor, *other->analysis, other->factor);
    return true;
}

} // namespace vx
