#include "solve/refine.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <limits>
#include <mutex>
#include <numeric>
#include <optional>
#include <utility>

#include "base/text.h"
#include "base/vector.h"
#include "solve/gmres.h"
#include "solve/second_factor.h"
#include "solve/sizes.h"
#include "sparse/product.h"
#include "sparse/values.h"

namespace vx {

namespace {

double ratio(double part, double whole) { return part == 0 ? 0 : part / whole; }

bool is_there(const Matrix& matrix) { return matrix.values && matrix.rows.start && matrix.rows.index; }

bool wanted(const Factor& factor, const RefineOptions& refine)
{
    return refine.steps != 0 || refine.perturbed > 0 || factor.summary.perturbed > 0;
}

/// What x should come to. The precision of the factor sets the standard.
class Standard {
public:
    explicit Standard(const Factor& factor)
        : single_(factor.options.single_precision), exact_(single_ ? 1e-3 : ErrorBounds::exact),
          little_(single_ ? 1e-2 : ErrorBounds::little), replaced_(factor.summary.perturbed > 0) {}

    /// Residuals are those of doubles, whatever the factor is.
    static bool is_exact(const Fit& fit) { return fit.backward <= 0x1p-50; }

    /// Each equation is right to ten digits, and what is left is small beside b.
    bool holds(const Fit& fit) const
    {
        return (fit.backward <= exact_ && left(fit) <= little_) || (is_exact(fit) && !replaced_);
    }
    bool holds(const std::vector<Fit>& fits) const
    {
        return std::ranges::all_of(fits, [this](const Fit& fit) { return holds(fit); });
    }
    /// Nothing can be won any more.
    bool is_final(const Fit& fit) const { return holds(fit) || is_exact(fit); }

    /// No solution at all. Callers hear of replaced pivots, so small equations may then be off. Otherwise x may grow until it explains b by
    /// nothing but its size. In single precision that would take little, so there it must do so to the last digit of a double.
    bool is_useless(const Fit& fit) const
    {
        const bool fits = fit.backward <= std::max(exact_, 1e-9) || (replaced_ && left(fit) <= 1e-8);
        return !fits || ((replaced_ || (single_ && !is_exact(fit))) && left(fit) > 1e-2);
    }
    /// Whether an equation holds, or nothing but rounding errors. Factors in single precision lose small right-hand sides altogether, and in
    /// graded systems errors of some equations hide those of others, which must not pass for that.
    bool may_be_noise(double residual, double size, double right_side, bool graded) const
    {
        return (!single_ && !graded) || right_side == 0 || residual <= exact_ * size;
    }

    /// Whether replaced pivots may have spoiled an equation that small ones can't excuse. They make rounding errors look as large as that.
    bool is_off(double residual, double size) const { return replaced_ && residual > 1e-4 * size; }

    /// Only then b may be no more than the rounding errors of its equations.
    static bool may_be_drowned(const Fit& fit, double little) { return left(fit) > little; }

    double rounding() const { return 1000 * (single_ ? 0x1p-24 : 0x1p-53); }

    /// How much smaller the residual must become, with something to spare.
    double missing(const Fit& fit) const { return 0.3 * std::min({exact_ / fit.backward, little_ / left(fit), 1.}); }

private:
    static double left(const Fit& fit) { return ratio(fit.residual, fit.right_side); }

    bool single_;
    double exact_, little_;
    bool replaced_;
};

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

/// Keeps the best solution of each column, in case that corrections lead away from it.
class Best {
public:
    Best(const Standard& standard, std::int64_t length, int columns)
        : standard_(standard), length_(length), x_(length * columns), fits_(columns, {infinity, infinity}) {}

    /// Before x is changed.
    void keep(const double* x, const Fit* fits)
    {
        for (std::size_t k = 0; k < fits_.size(); ++k) move_better(k, x, fits, x_.data(), fits_.data());
    }
    void restore(double* x, Fit* fits) const
    {
        for (std::size_t k = 0; k < fits_.size(); ++k) move_better(k, x_.data(), fits_.data(), x, fits);
    }
    /// Whether a column that was not right has come much closer.
    bool is_surpassed(const Fit* fits) const
    {
        for (std::size_t k = 0; k < fits_.size(); ++k)
            if (!standard_.holds(fits_[k]) && error(fits[k]) < error(fits_[k]) / 100) return true;
        return false;
    }

private:
    static constexpr double infinity = std::numeric_limits<double>::infinity();

    /// Growing solutions make the first factor smaller, equations that hold rounding errors alone leave it at 1.
    static double error(const Fit& fit) { return fit.backward * fit.residual; }

    void move_better(std::size_t k, const double* from, const Fit* theirs, double* to, Fit* ours) const
    {
        const bool right = standard_.holds(theirs[k]), other_right = standard_.holds(ours[k]);
        if (right == other_right ? !(error(theirs[k]) < error(ours[k])) : other_right) return;
        ours[k] = theirs[k];
        copy(length_, from + k * length_, to + k * length_);
    }

    const Standard& standard_;
    std::int64_t length_;
    Buffer<double> x_;
    std::vector<Fit> fits_;
};

/// ±0.5 to ±1. Equal ones could cancel out.
double random_error(std::uint32_t& random)
{
    random = random * 1664525 + 1013904223;
    return (random >> 31 ? 1 : -1) * (0.5 + (random & 0xffff) * 0x1p-17);
}

/// Where refinement stalls, the factor may still be right but for a few directions, one for each replaced pivot. GMRES finds them.
class Rescue {
public:
    Rescue(const Matrix& matrix, const Analysis& analysis, const Factor& factor, const SolveOptions& options, const Standard& standard,
           Product& product)
        : matrix_(matrix), factor_(factor), transposed_(options.transposed),
          complex_(is_complex(matrix.type)), n_(analysis.n), length_(complex_ ? 2 * n_ : n_), standard_(standard), product_(product),
          hopeless_(was_hopeless(factor)), may_be_spoiled_(!hopeless_ && may_be_spoiled(factor)), sizes_(n_), r_(length_),
          solve_([&](const double* in, double* out) { solve(analysis, factor, options, 1, in, out); }),
          solve_both_([&](double* x) { solve(analysis, factor, options, 2, x, x); })
    {
    }

    /// Improves one column until it holds or little can be won: first all equations together, then small ones as well as large ones, whose
    /// sizes change with x. Small equations alone are not worth a try that can't help. Where too many directions may be wrong for that, and are,
    /// turn() may find x in another way. Returns the steps.
    int improve(const double* b, double* x, Fit& fit, const std::function<bool(const double* b, double* x, Fit& fit)>& turn)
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

private:
    static constexpr Patience thorough{20, 20, 1}, quick{5, 2, 0.5};

    /// Many pivots were replaced, or none although they may have been tiny.
    static bool may_be_spoiled(const Factor& factor)
    {
        return factor.reserve && (factor.summary.perturbed > thorough.steps || !has_matching(factor.type));
    }

    /// Where exact values are zero, equations hold nothing but the rounding errors of others and are never right by themselves. So they are
    /// judged together with the others as soon as nothing else is left, which is `little` beside the largest terms.
    void compare(const double* b, const double* x, double little, Fit& fit)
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

    /// Whether GMRES makes up for the pivots at all. Found out once for all solves, with a right-hand side that has a part in each direction.
    bool can_mend()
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

    /// Whether what is left changes x no more than rounding errors of all equations would do, each in proportion to its size: as a whole, and
    /// about so in each unknown, since units of blocks that don't depend on each other can't be compared. Errors may cancel out in an unknown,
    /// even to 0, but hardly each time.
    bool is_noise() const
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

    /// Takes as long as some solves of very sparse matrices. The factor's scaling is a good start.
    void find_units()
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

    double modulus(const double* v, std::int64_t i) const { return complex_ ? std::hypot(v[2 * i], v[2 * i + 1]) : std::abs(v[i]); }

    int correct(bool weighted, Patience patience, const Goal& goal, double* x)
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

    const Matrix& matrix_;
    const Factor& factor_;
    bool transposed_, complex_;
    std::int64_t n_, length_;
    const Standard& standard_;
    Product& product_;
    const bool hopeless_, may_be_spoiled_;
    Buffer<double> sizes_, r_;
    bool moderate_ = false;                  // units differ by few orders
    bool graded_ = false;                    // or by very many
    std::vector<double> units_, weights_;    // once needed: factors that give equations comparable sizes, and unknowns
    ColumnOperator solve_;
    std::function<void(double*)> solve_both_;       // two columns in place
};

/// How well each x fits, with residuals and b in the given units of the equations. Residuals that happen to vanish don't count: they may hide as
/// much as the rounding errors of the terms.
std::vector<Fit> compare_carefully(const Matrix& matrix, Product& product, const std::vector<double>& units, std::size_t columns, const double* b,
                                   const double* x)
{
    const int n = matrix.rows.n, parts = vx::parts(matrix.type);
    const std::int64_t length = std::int64_t(n) * parts;
    Buffer<double> rest(length), sizes(n);
    std::vector<Fit> fits(columns);
    for (Fit& fit : fits) {
        product.residual(1, x, b, rest.data(), &fit, sizes.data());
        fit.residual = std::isfinite(fit.backward) ? 0 : std::numeric_limits<double>::infinity();      // NaN is larger than no other number
        fit.right_side = 0;
        for (std::int64_t i = 0; i < length; ++i) {
            const double unit = units[i / parts];
            fit.residual = std::max(fit.residual, (std::abs(rest[i]) + 0x1p-53 * sizes[i / parts]) / unit);
            fit.right_side = std::max(fit.right_side, std::abs(b[i]) / unit);
        }
        b += length;
        x += length;
    }
    return fits;
}

/// Whether each x is a solution in the given units of the equations. fits: how well it fits.
bool are_useful(const Matrix& matrix, Product& product, const Standard& standard, const std::vector<double>& units, const double* b, const double* x,
                std::vector<Fit>& fits)
{
    fits = compare_carefully(matrix, product, units, fits.size(), b, x);
    return std::ranges::none_of(fits, [&](const Fit& fit) { return standard.is_useless(fit); });
}

/// The same in units that make the entries of all equations comparable, however small an equation is.
bool are_useful_in_all(const Matrix& matrix, Product& product, const Standard& standard, bool transposed, const double* b, const double* x,
                       std::vector<Fit> fits)
{
    const Sizes sizes = fitted_to(matrix, 8);
    return are_useful(matrix, product, standard, transposed ? sizes.column : sizes.row, b, x, fits);
}

/// Whether what is left of each b is little in those units, too. Where each equation holds, another factor finds no better x then: this one is only
/// so large that its rounding errors show beside b.
bool leave_little_in_all(const Matrix& matrix, Product& product, bool transposed, const double* b, const double* x, const std::vector<Fit>& fits)
{
    if (!std::ranges::all_of(fits, [](const Fit& fit) { return fit.backward <= ErrorBounds::exact; })) return false;
    const Sizes sizes = fitted_to(matrix, 8);
    const auto is_little = [](const Fit& fit) { return fit.residual <= 1e-4 * fit.right_side; };
    return std::ranges::all_of(compare_carefully(matrix, product, transposed ? sizes.column : sizes.row, fits.size(), b, x), is_little);
}

/// Whether each x is a solution. fits: how well it fits; that of a factor with replaced pivots can't tell noise from errors.
bool are_solutions(const Matrix& matrix, Product& product, const Standard& standard, bool transposed, const double* b, const double* x,
                   std::vector<Fit>& fits)
{
    if (are_useful(matrix, product, standard, std::vector<double>(matrix.rows.n, 1), b, x, fits)) return true;
    // The largest equations may hold nothing but noise.
    return std::ranges::all_of(fits, standard.is_exact) && are_useful_in_all(matrix, product, standard, transposed, b, x, fits);
}

/// Singular matrices can have factors without any tiny pivot. Solutions grow then until the largest equations hold nothing but rounding errors,
/// which excuse all others. Whether one that is plainly off leaves a part of b that stands out in units that make equations comparable.
bool leaves_part(const Matrix& matrix, Product& product, bool transposed, const double* b, const double* x)
{
    const int n = matrix.rows.n, parts = vx::parts(matrix.type);
    const std::int64_t length = std::int64_t(n) * parts;
    constexpr double off = 1e-4, little = 1e-8;
    Buffer<double> rest(length), sizes(n);
    Fit fit;
    product.residual(1, x, b, rest.data(), &fit, sizes.data());
    if (fit.backward <= off) return false;
    const Sizes units = fitted_to(matrix, 8);
    double left = 0, right_side = 0;
    for (std::int64_t i = 0; i < length; ++i) {
        const double unit = (transposed ? units.column : units.row)[i / parts];
        right_side = std::max(right_side, std::abs(b[i]) / unit);
        if (std::abs(rest[i]) > off * sizes[i / parts]) left = std::max(left, std::abs(rest[i]) / unit);
    }
    return left > little * right_side;
}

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

/// Solutions of singular systems grow until rounding errors explain b, which stands out from the terms of no equation any more. Whether one has:
/// more than `little` of b is left, and b is at most `noise` beside these terms. It is certain with the numbers given here.
bool has_drowned(const Matrix& matrix, Product& product, std::vector<Fit> fits, const double* b, const double* x, double little = 1e-2,
                 double noise = 1e-13)
{
    const int parts = vx::parts(matrix.type);
    const std::int64_t length = matrix.rows.n * std::int64_t(parts);
    for (Fit& fit : fits) {
        if (Standard::may_be_drowned(fit, little)) {
            Buffer<double> sizes(matrix.rows.n);
            product.residual(1, x, b, nullptr, &fit, sizes.data());
            std::int64_t i = 0;
            while (i < length && std::abs(b[i]) <= noise * sizes[i / parts]) ++i;
            if (i == length) return true;
        }
        b += length;
        x += length;
    }
    return false;
}

/// The equations before the last `count`, whose own become x(i) = b(i).
class Leading {
public:
    Leading(const Matrix& matrix, int count) : matrix_(matrix)
    {
        const Rows& rows = matrix.rows;
        const int parts = vx::parts(matrix.type), end = rows.n - count;
        pattern_.n = rows.n;
        pattern_.index.reserve(rows.entries() + std::size_t(count));
        values_.reserve(pattern_.index.capacity() * parts);
        for (int i = 0; i < rows.n; ++i) {
            for (int k = rows.first(i); i < end && k < rows.end(i) && rows.column(k) < end; ++k) {
                pattern_.index.push_back(rows.column(k));
                values_.insert(values_.end(), matrix.values + std::int64_t(k) * parts, matrix.values + (k + std::int64_t(1)) * parts);
            }
            if (i >= end) {
                pattern_.index.push_back(i);
                values_.push_back(1);
                if (parts == 2) values_.push_back(0);
            }
            pattern_.start.push_back(int(pattern_.index.size()));
        }
        matrix_.rows = pattern_;
        matrix_.values = values_.data();
    }
    operator const Matrix&() const { return matrix_; }

private:
    Matrix matrix_;
    Pattern pattern_;
    std::vector<double> values_;
};

/// Some equations of a solve, in the order in which callers pass them.
struct Chosen {
    std::vector<int> equations;
    std::int64_t length;            // of a caller's column, in numbers
    bool compressed;                // which holds nothing but these
};

/// They as parts of whole solutions, where all other right-hand sides are 0.
RefineResult solve_chosen(const Chosen& chosen, int n, int parts, int columns, const double* b, double* x, const auto& solve_whole)
{
    constexpr int most = 8;                 // columns at a time, which share passes over the factor; callers may have no memory for more
    const std::int64_t length = chosen.length * parts, whole = std::int64_t(n) * parts;
    std::vector<double> right_sides(whole * std::min(columns, most)), solutions(right_sides.size());
    RefineResult result;
    for (int count; columns > 0; columns -= count, b += length * count, x += length * count) {
        count = std::min(columns, most);
        const auto for_each_value = [&](auto&& visit) {         // with its places in whole columns and in those of the caller
            for (int c = 0; c < count; ++c)
                for (std::int64_t k = 0; k < std::ssize(chosen.equations) * parts; ++k) {
                    const std::int64_t place = std::int64_t(chosen.equations[k / parts]) * parts + k % parts;
                    visit(c * whole + place, c * length + (chosen.compressed ? k : place));
                }
        };
        for_each_value([&](std::int64_t inside, std::int64_t outside) { right_sides[inside] = b[outside]; });
        const RefineResult found = solve_whole(count, right_sides.data(), solutions.data());
        for_each_value([&](std::int64_t inside, std::int64_t outside) { x[outside] = solutions[inside]; });
        result = {std::max(result.steps, found.steps), found.status, std::max(result.residual, found.residual), result.diverged || found.diverged};
    }
    return result;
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

/// The marked equations of a partial solve.
RefineResult solve_marked(const Matrix& matrix, const Analysis& a, const Factor& factor, SolveOptions options, const RefineOptions& refine,
                          int columns, const double* b, double* x)
{
    const bool compressed = std::exchange(options.partial, 0) > 1;
    Chosen marked{{a.perm.end() - a.marked, a.perm.end()}, compressed ? a.marked : a.n, compressed};
    std::ranges::sort(marked.equations);
    return solve_chosen(marked, a.n, parts(matrix.type), columns, b, x, [&](int count, const double* right_sides, double* solutions) {
        return solve_surely(matrix, a, factor, options, refine, {}, count, right_sides, solutions);
    });
}

/// The equations before a Schur complement; its own keep their right-hand sides.
RefineResult solve_leading(const Matrix& matrix, const Analysis& a, const Factor& factor, SolveOptions options, const RefineOptions& refine,
                           int columns, const double* b, double* x)
{
    if (fingerprint(matrix) != factor.matrix) {
        solve(a, factor, options, columns, b, x);
        return {};
    }
    const Leading leading(matrix, a.plan.schur);
    Chosen before{std::vector<int>(a.n - a.plan.schur), a.n, false};
    std::iota(before.equations.begin(), before.equations.end(), 0);
    if (x != b) copy(std::int64_t(a.n) * parts(matrix.type) * columns, b, x);
    return solve_chosen(before, a.n, parts(matrix.type), columns, b, x, [&](int count, const double* right_sides, double* solutions) {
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
    if (looks && factor.rough && may_be_refined(analysis, options)) {
        const auto solve_part = analysis.plan.schur > 0 ? solve_leading : solve_marked;
        return solve_part(matrix, a, f, options, refine, columns, b, x);
    }
    solve(a, f, options, columns, b, x);
    RefineResult result;
    result.diverged = whole && !is_finite(std::int64_t(analysis.n) * parts(matrix.type) * columns, x);
    return result;
}

} // namespace vx
