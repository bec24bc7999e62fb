#include "solve/refine.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <optional>
#include <utility>

#include "base/text.h"
#include "base/vector.h"
#include "solve/acceptance.h"
#include "solve/partial.h"
#include "solve/rescue.h"
#include "solve/second_factor.h"
#include "sparse/product.h"
#include "sparse/values.h"

namespace vx {

namespace {

bool is_there(const Matrix& matrix) { return matrix.values && matrix.rows.start && matrix.rows.index; }

bool wanted(const Factor& factor, const RefineOptions& refine)
{
    return refine.steps != 0 || refine.perturbed > 0 || factor.summary.perturbed > 0;
}

/// Entries of a Cholesky factor can't grow. So its errors in equation i are about as large as those of the largest term √a(i,i)·√a(j,j)·x(j),
/// and where terms of the equation itself are not much smaller, there is no need to compute its residual.
bool must_hold(const Matrix& matrix, int columns, const double* b, const double* x)
{
    constexpr double enough = 1e-5;         // times 1e-10 leaves some roundings
    const Rows& rows = matrix.rows;
    const int parts = vx::parts(matrix.type);
    const auto square = [=](const double* v) { return parts == 1 ? v[0] * v[0] : v[0] * v[0] + v[1] * v[1]; };
    for (; columns > 0; --columns, b += rows.n * parts, x += rows.n * parts) {
        double largest = 0, least = std::numeric_limits<double>::max();
        for (int i = 0; i < rows.n; ++i) {
            const int k = rows.first(i);
            if (k == rows.end(i) || rows.column(k) != i) return false;
            const double diagonal = matrix.values[k * std::ptrdiff_t(parts)], term = diagonal * square(x + i * parts);
            if (term > largest) largest = term;
            if (term >= least) continue;                                // as nearly always, which leaves out the division
            const double own = std::max(term, square(b + i * parts) / diagonal);
            if (own < least || std::isnan(own)) least = own;            // NaN stays
        }
        if (!(least > 1e-200 && largest < 1e200 && least >= enough * enough * largest)) return false;
    }
    return true;
}

/// The same with bounds for the errors of a factor.
bool must_hold(const Matrix& matrix, const ErrorBounds& bounds, int columns, const double* b, const double* x)
{
    const std::int64_t length = std::int64_t(matrix.rows.n) * parts(matrix.type);
    for (; columns > 0 && bounds.hold(matrix, b, x); --columns, b += length, x += length) {}
    return columns == 0;
}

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
        const std::int64_t most = std::abs(std::int64_t(options_.steps));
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

RefineResult solve_whole(const Matrix& matrix, const Analysis& analysis, const Factor& factor, const SolveOptions& options,
                         const RefineOptions& refine, std::optional<bool> is_own, int columns, const double* right_sides, double* x);

/// Solves with another factor for the columns that are not right. solved: whether they are solutions nevertheless, which may stay. Returns
/// whether each column has a solution then.
bool solve_with(const SecondFactor& other, const Matrix& matrix, const SolveOptions& options, const Standard& standard, Product& product,
                const double* b, double* x, const std::vector<Fit>& fits, bool solved, RefineResult& result)
{
    const std::int64_t length = std::int64_t(other.analysis->n) * parts(matrix.type);
    Buffer<double> better(length);
    bool all = true;
    for (std::size_t k = 0; k < fits.size(); ++k, b += length, x += length) {
        if (standard.holds(fits[k])) continue;
        const RefineResult found = solve_whole(matrix, *other.analysis, other.factor, options, {}, true, 1, b, better.data());
        result.steps += found.steps;
        const auto is_better = [&] {
            if (other.even) return !leaves_part(matrix, product, options.transposed, b, better.data());
            std::vector<Fit> fit(1);
            return are_solutions(matrix, product, standard, options.transposed, b, better.data(), fit) &&
                   (!solved || fit[0].backward < fits[k].backward);
        };
        if (!found.diverged && is_better()) copy(length, better.data(), x);
        else all = all && solved;
    }
    return all;
}

/// Solves with a second factor where the first one is known to need too many steps. Nothing, and x as it was, if that one is no better.
std::optional<RefineResult> solve_at_once(const Matrix& matrix, const Analysis& analysis, const Factor& factor, const SolveOptions& options,
                                          const Standard& standard, Product& product, const double* b, double* x, const std::vector<Fit>& fits)
{
    const std::shared_ptr<const SecondFactor> other = second_factor(matrix, analysis, factor, options.threads);
    if (!other || !other->even) return {};
    const std::int64_t size = std::int64_t(analysis.n) * parts(matrix.type) * std::ssize(fits);
    Buffer<double> better(size);
    copy(size, x, better.data());
    RefineResult result;
    if (!solve_with(*other, matrix, options, standard, product, b, better.data(), fits, false, result)) return {};
    copy(size, better.data(), x);
    return result;
}

/// Where columns have no solution, or replaced pivots left one that is not right, another factor finds a new one. Returns whether each column
/// has a solution then.
bool solve_again(const Matrix& matrix, const Analysis& analysis, const Factor& factor, const SolveOptions& options, const Standard& standard,
                 Product& product, const double* b, double* x, std::vector<Fit> fits, RefineResult& result)
{
    const bool replaced = factor.summary.perturbed > 0;
    // Where no equation is off, the matrix is nearly singular, and another factor knows no better. What is left may be little for an equation, but
    // not where it also stands out beside b: then corrections stalled on the way.
    const auto is_off = [](const Fit& fit) { return fit.backward > 1e-4 || (fit.backward > 1e-8 && fit.residual > 1e-11 * fit.right_side); };
    const bool some_off = std::ranges::any_of(fits, is_off);
    bool solved = std::ranges::none_of(fits, [&](const Fit& fit) { return standard.is_useless(fit); });
    if (replaced || !solved) solved = are_solutions(matrix, product, standard, options.transposed, b, x, fits);
    const auto is_hopeless = [&] {
        return was_hopeless(factor) && are_useful_in_all(matrix, product, standard, options.transposed, b, x, fits);
    };
    if (solved && is_well_matched(analysis, factor) && (!some_off || is_hopeless())) return true;
    if (replaced ? standard.holds(fits) || leave_little_in_all(matrix, product, options.transposed, b, x, fits) : solved) return true;
    const std::shared_ptr<const SecondFactor> other = second_factor(matrix, analysis, factor, options.threads);
    // Rounding errors leave a tiny pivot where a singular matrix has none, and solutions grow until they explain the right-hand side. They
    // are no better then than those of the first factor.
    if (!other || (solved && !some_off && !other->even)) return solved;
    return solve_with(*other, matrix, options, standard, product, b, x, fits, solved, result);
}

/// Whole solutions, and whether they may be none. is_own: whether the matrix is that of the factor, if it is known.
RefineResult solve_whole(const Matrix& matrix, const Analysis& analysis, const Factor& factor, const SolveOptions& options,
                         const RefineOptions& refine, std::optional<bool> is_own, int columns, const double* right_sides, double* x)
{
    constexpr double little = 1e-4, noise = 1e-9;       // a mere suspicion: are_settled() looks closer
    RefineResult result;
    const std::int64_t length = std::int64_t(analysis.n) * parts(matrix.type), size = length * columns;
    const RightSides b(size, right_sides, x);
    solve(analysis, factor, options, columns, b, x);

    bool asked = wanted(factor, refine);
    if (!asked && is_positive(factor.type) && !factor.options.single_precision && must_hold(matrix, columns, b, x)) return result;
    if (!asked && refine.bounds && refine.bounds->transposed() == options.transposed && must_hold(matrix, *refine.bounds, columns, b, x)) return result;
    const Standard standard(factor);
    Product product(matrix, options.transposed, options.threads);
    std::vector<Fit> fits(columns);
    const bool keeps = asked || columns == 1;                   // for many columns that mostly fit, memory counts more
    Buffer<double> r(keeps ? size : 0);
    product.residual(columns, x, b, keeps ? r.data() : nullptr, fits.data());
    if (!asked && standard.holds(fits)) {
        result.diverged = has_drowned(matrix, product, fits, b, x, little, noise);
        return result;
    }
    const auto own = [&] {                                      // callers may solve with the factor of an older matrix
        if (!is_own) is_own = fingerprint(matrix) == factor.matrix;
        return *is_own;
    };
    if (!asked && !own()) {
        result.diverged = !is_finite(size, x);
        return result;
    }

    if (refine.steps == 0 && was_helpful(factor) && !standard.holds(fits) && own())
        if (const auto found = solve_at_once(matrix, analysis, factor, options, standard, product, b, x, fits)) return *found;

    constexpr int most = 30;
    if (!keeps) {
        r = Buffer<double>(size);
        product.residual(columns, x, b, r.data(), fits.data());
    }
    Best best(standard, length, columns);
    const double right_side = std::sqrt(square_norm<double>(size, b)), solution = square_norm(size, x);
    Progress progress(refine, right_side);
    for (bool on = true; on;) {
        ++result.steps;
        best.keep(x, fits.data());
        const double residual = std::sqrt(square_norm(size, r.data()));
        solve(analysis, factor, options, columns, r.data(), r.data());
        const double correction = sum(size, [=, dx = r.data()](std::int64_t i) {
            x[i] += dx[i];
            return dx[i] * dx[i];
        });
        const Step step{result.steps, residual, right_side, correction, solution};
        result.residual = step.relative_residual();
        if (refine.trace) step.print();
        product.residual(columns, x, b, r.data(), fits.data());
        asked = asked && progress.goes_on(step, result);
        on = asked || (result.steps < most && !standard.holds(fits) && best.is_surpassed(fits.data()) && own());
    }
    if (!result.diverged || own()) best.restore(x, fits.data());
    if (standard.holds(fits)) {
        result.diverged = false;
    } else if (own()) {
        Rescue rescue(matrix, analysis, factor, options, standard, product);
        const auto turn = [&](const double* column, double* solution, Fit& fit) {
            const auto found = solve_at_once(matrix, analysis, factor, options, standard, product, column, solution, {fit});
            if (!found) return false;
            result.steps += found->steps;
            product.compare(1, solution, column, &fit);
            return true;
        };
        for (int k = 0; k < columns; ++k) result.steps += rescue.improve(b + k * length, x + k * length, fits[k], turn);
        result.diverged = !solve_again(matrix, analysis, factor, options, standard, product, b, x, fits, result);
    }
    if (!result.diverged) result.diverged = has_drowned(matrix, product, fits, b, x, little, noise) && own();
    return result;
}

/// Right-hand sides of very different sizes can have solutions so large that their rounding errors hide some of b, as those of singular systems do.
/// But these consist of such errors: solving for what they leave, and a last digit of each equation, gives something as large again. Whether each x
/// holds and would not change much.
bool are_settled(const Matrix& matrix, const Analysis& analysis, const Factor& factor, const SolveOptions& options, std::optional<bool> is_own,
                 int columns, const double* b, const double* x)
{
    constexpr double little = 0.03;             // where nothing is settled, about 1
    const int parts = vx::parts(matrix.type);
    const std::int64_t length = std::int64_t(analysis.n) * parts;
    std::uint32_t random = 1;
    Product product(matrix, options.transposed, options.threads);
    Buffer<double> rest(length), sizes(analysis.n), change(length);
    std::vector<Fit> fit(1);
    for (; columns > 0; --columns, b += length, x += length) {
        product.residual(1, x, b, rest.data(), fit.data(), sizes.data());
        if (fit[0].backward > ErrorBounds::exact || has_drowned(matrix, product, fit, b, x)) return false;
        for (std::int64_t i = 0; i < length; ++i) rest[i] += 0x1p-53 * random_error(random) * sizes[i / parts];
        solve_whole(matrix, analysis, factor, options, {}, is_own, 1, rest.data(), change.data());
        product.compare(1, change.data(), rest.data(), fit.data());
        std::int64_t i = 0;
        while (i < length && std::abs(change[i]) <= little * std::abs(x[i])) ++i;
        if (i < length || !Standard::is_exact(fit[0])) return false;
    }
    return true;
}

/// Whole solutions, or the news that there are none.
RefineResult solve_surely(const Matrix& matrix, const Analysis& analysis, const Factor& factor, const SolveOptions& options,
                          const RefineOptions& refine, std::optional<bool> is_own, int columns, const double* b, double* x)
{
    const RightSides kept(std::int64_t(analysis.n) * parts(matrix.type) * columns, b, x);
    RefineResult result = solve_whole(matrix, analysis, factor, options, refine, is_own, columns, kept, x);
    if (result.diverged) result.diverged = !are_settled(matrix, analysis, factor, options, is_own, columns, kept, x);
    return result;
}

/// For callers who ask for some equations only.
RefineResult solve_part(const Matrix& matrix, const Analysis& a, const Factor& factor, SolveOptions options, const RefineOptions& refine, int columns,
                        const double* b, double* x)
{
    if (a.plan.schur == 0) {
        const bool compressed = std::exchange(options.partial, 0) > 1;
        return solve_marked(a, compressed, columns, b, x, [&](int count, const double* right_sides, double* solutions) {
            return solve_surely(matrix, a, factor, options, refine, {}, count, right_sides, solutions);
        });
    }
    if (fingerprint(matrix) != factor.matrix) {
        solve(a, factor, options, columns, b, x);
        return {};
    }
    return solve_leading(matrix, a, columns, b, x, [&](const Matrix& leading, int count, const double* right_sides, double* solutions) {
        return solve_surely(leading, a, factor, options, refine, true, count, right_sides, solutions);
    });
}

} // namespace

bool may_be_refined(const Analysis& analysis, const SolveOptions& solve) { return solve.step == 0 && !analysis.plan.exact; }

bool gives_solutions(const Analysis& analysis, const SolveOptions& solve)
{
    return solve.partial == 0 && analysis.plan.schur == 0 && may_be_refined(analysis, solve);
}

RefineResult solve_refined(const Matrix& matrix, const Analysis& analysis, const Factor& factor, const SolveOptions& options,
                           const RefineOptions& refine, int columns, const double* b, double* x)
{
    const bool looks = is_there(matrix) && refine.steps != -99, whole = gives_solutions(analysis, options);
    if (looks && whole) return solve_surely(matrix, analysis, factor, options, refine, {}, columns, b, x);
    const SecondFactor* const other = options.step == 0 ? factor.beside_schur.get() : nullptr;
    const Analysis& a = other ? *other->analysis : analysis;
    const Factor& f = other ? other->factor : factor;
    if (looks && factor.rough && may_be_refined(analysis, options)) return solve_part(matrix, a, f, options, refine, columns, b, x);
    solve(a, f, options, columns, b, x);
    RefineResult result;
    result.diverged = whole && !is_finite(std::int64_t(analysis.n) * parts(matrix.type) * columns, x);
    return result;
}

} // namespace vx
