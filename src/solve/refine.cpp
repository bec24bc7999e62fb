#include "solve/refine.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "base/buffer.h"
#include "base/text.h"
#include "base/vector.h"
#include "sparse/product.h"

namespace vx {

namespace {

double ratio(double part, double whole) { return part == 0 ? 0 : part / whole; }

bool is_finite(std::int64_t size, const double* x) { return sum(size, [=](std::int64_t i) { return 0 * x[i]; }) == 0; }

bool is_there(const Matrix& matrix) { return matrix.values && matrix.rows.start && matrix.rows.index; }

bool wanted(const Factor& factor, const RefineOptions& refine)
{
    return refine.steps != 0 || refine.perturbed > 0 || factor.summary.perturbed > 0;
}

/// Whether digits may have been lost, and this is the matrix to find them with: callers may solve with the factor of an older one.
bool can_repair(const Factor& factor, const Matrix& matrix) { return factor.summary.doubtful && fingerprint(matrix) == factor.matrix; }

/// All norms run over all columns at once.
struct Step {
    int number;
    double residual, right_side;    // norms
    double correction, solution;    // squared norms; of the first solution

    double relative_residual() const { return ratio(residual, right_side); }
    double relative_correction() const { return ratio(correction, solution); }

    void print() const
    {
        const std::string start = "[VEXTRAL] ref_it: " + std::to_string(number);
        const auto text = [](double value) { return " " + scientific(value, 12, 5); };
        if (right_side != 0 && solution != 0) {
            print_line(start + "  rel res:" + text(relative_residual()) + " rel dx:" + text(relative_correction()));
        } else {
            print_line(start + "  sumdx:" + text(correction) + " sumx:" + text(solution));
            print_line(start + "  sumres:" + text(residual) + " sumrhs:" + text(right_side));
        }
    }
    void warn() const
    {
        print_line("[VEXTRAL] *** warning ref_it: " + std::to_string(number) + "  sumres: " + scientific(residual, 12, 5) +
                   " sumrhs: " + scientific(right_side, 12, 5));
    }
};

/// Decides after each step whether another one is worth it, and at the end whether there is a solution at all.
class Progress {
public:
    Progress(const RefineOptions& options, double right_side) : options_(options), reference_(right_side) {}

    bool goes_on(const Step& step, RefineResult& result)
    {
        const bool finite = std::isfinite(step.residual) && std::isfinite(step.correction);
        least_ = std::min(least_, step.residual);
        if (finite && wants_another(step)) return true;
        if (step.number == 2 && options_.steps == 0) result.status = -34;
        // Corrections as large as the solution that leave half of the right-hand side unexplained lead nowhere.
        const bool unexplained = step.number > 1 && 2 * least_ > step.right_side;
        result.diverged = !finite || (step.relative_correction() > 0.5 && (stagnates_ || unexplained));
        return false;
    }

private:
    /// The first corrections may lead away from the solution.
    bool wants_another(const Step& step)
    {
        const int most = std::abs(options_.steps);
        if (step.number == 2 && most == 0) return false;
        if (step.number == 1 && step.residual > step.right_side) {
            if (options_.trace) step.warn();
            reference_ = 2 * step.residual;
        }
        if (step.number == most) return false;
        const bool falls = step.residual < 0.9 * reference_;
        if (falls) reference_ = step.residual;
        stagnates_ = !falls && (step.number > 3 || step.number >= most);
        return !stagnates_;
    }

    const RefineOptions& options_;
    double reference_;          // the residual that the next one is measured by
    double least_ = std::numeric_limits<double>::infinity();
    bool stagnates_ = false;
};

/// Keeps the solution with the smallest residual, in case that the corrections lead away from it.
class Best {
public:
    explicit Best(std::int64_t size) : x_(size) {}

    void see(const double* x, double residual)
    {
        last_ = residual < residual_;
        if (!last_) return;
        residual_ = residual;
        copy(std::int64_t(x_.size()), x, x_.data());
    }
    /// The last correction counts as an improvement when the one before it was one.
    void restore(double* x) const
    {
        if (!last_ && std::isfinite(residual_)) copy(std::int64_t(x_.size()), x_.data(), x);
    }

    double residual() const { return residual_; }

private:
    Buffer<double> x_;
    double residual_ = std::numeric_limits<double>::infinity();
    bool last_ = false;
};

} // namespace

bool gives_solutions(const Analysis& analysis, const SolveOptions& solve)
{
    return solve.step == 0 && solve.partial == 0 && analysis.plan.schur == 0 && !analysis.plan.exact;
}

RefineResult solve_refined(const Matrix& matrix, const Analysis& analysis, const Factor& factor, const SolveOptions& options,
                           const RefineOptions& refine, int columns, const double* b, double* x)
{
    constexpr double accurate = 1e-13, useless = 1e-8;
    RefineResult result;
    const std::int64_t size = std::int64_t(analysis.n) * columns * (is_complex(matrix.type) ? 2 : 1);
    const bool whole = gives_solutions(analysis, options), asked = wanted(factor, refine);
    if (!whole || !is_there(matrix) || refine.steps == -99 || !(asked || can_repair(factor, matrix))) {
        solve(analysis, factor, options, columns, b, x);
        result.diverged = whole && !is_finite(size, x);
        return result;
    }
    Buffer<double> kept(b == x ? size : 0), r(size);
    if (b == x) {
        copy(size, b, kept.data());
        b = kept.data();
    }
    solve(analysis, factor, options, columns, b, x);

    const double right_side = std::sqrt(square_norm(size, b)), solution = square_norm(size, x);
    Product product(matrix, options.transposed, options.threads);
    RefineOptions limits = refine;
    if (!asked) limits.steps = 10;                      // most need one
    Progress progress(limits, right_side);
    Best best(size);
    for (bool on = true; on;) {
        product.residual(columns, x, b, r.data());
        const double residual = std::sqrt(square_norm(size, r.data()));
        if (!asked && residual <= accurate * right_side) return result;
        ++result.steps;
        best.see(x, residual);
        solve(analysis, factor, options, columns, r.data(), r.data());
        const double correction = sum(size, [=, dx = r.data()](std::int64_t i) {
            x[i] += dx[i];
            return dx[i] * dx[i];
        });
        const Step step{result.steps, residual, right_side, correction, solution};
        result.residual = step.relative_residual();
        if (refine.trace) step.print();
        on = progress.goes_on(step, result);
    }
    best.restore(x);
    if (!asked && best.residual() > useless * (right_side + largest_part(matrix) * std::sqrt(solution))) result.diverged = true;
    return result;
}

} // namespace vx
