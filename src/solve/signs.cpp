#include "solve/signs.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "base/random.h"
#include "base/vector.h"
#include "dense/ldl.h"
#include "solve/other_factors.h"
#include "solve/replaced_pivots.h"

namespace vx {

namespace {

/// Compares a matrix A with the product F of its factors: both have the same inertia unless some matrix between them is singular.
/// Vectors are in factor order, where F is D and A is M = L⁻¹·A·L⁻ᵀ.
class SignCheck {
public:
    SignCheck(const Matrix& matrix, const Analysis& a, const Factor& factor, int threads)
        : matrix_(matrix), a_(a), factor_(factor), threads_(threads) {}

    /// Whether signs are wrong. One direction in 120 has so small a part of an eigenvector that the first look misses it, one pair in 200 that both do.
    bool fails()
    {
        const double first = difference();
        return !(first < 1e-4 || first + difference() < 0.01);
    }

private:
    /// |yᵀ·(M - D)·y| for a random y that gives each pivot a term of about 1. Where signs are wrong, |D|^-½·(M - D)·|D|^-½ has an eigenvalue of at
    /// least 1, and few y hide it.
    double difference()
    {
        Buffer<double> x(a_.n);
        const double terms = choose(x.data());
        solve(a_, factor_, {.step = -3, .threads = threads_}, 1, x.data(), x.data());           // L⁻ᵀ·y
        return std::abs(square(x.data()) - terms);
    }

    /// Threads for the passes over the matrix and the pivots, from two milliseconds on.
    static int team_for(int entries, int threads)
    {
        const double milliseconds = entries / 3e5;
        return milliseconds < 2 ? 1 : worthwhile_threads(team_size(threads), milliseconds);
    }

    /// xᵀ·A·x
    double square(const double* x) const
    {
        const Rows& rows = matrix_.rows;
        return sum(a_.n, [&](std::int64_t i) {
            double own = 0, others = 0;
            for (int k = rows.first(i); k < rows.end(i); ++k) (rows.column(k) == i ? own : others) += matrix_.values[k] * x[rows.column(k)];
            return x[i] * (own + 2 * others);
        }, team_);
    }

    double random(int column) const { return random_number(std::uint64_t(round_) << 32 | unsigned(column), 0.5, 1.5); }

    /// Returns yᵀ·D·y. What belongs to a Schur complement gets zeros.
    double choose(double* y)
    {
        ++round_;
        const auto choose_all = [&]<class T>(T) {
            return sum(a_.supernodes(), [&](std::int64_t s) { return choose_as<T>(int(s), y + a_.first(int(s))); }, team_);
        };
        return factor_.options.single_precision ? choose_all(0.f) : choose_all(0.);
    }
    template <class T> double choose_as(int s, double* own) const
    {
        const Block<const T> d = factor_.pivots<T>(a_, s);
        const int start = a_.first(s);
        double sum = 0;
        if (a_.is_schur(s)) std::fill_n(own, d.cols, 0);
        else for_each_pivot(&factor_.row_pivot[start], d.cols,
            [&](int k) {
                const double pivot = d(k, k);
                own[k] = random(start + k) / std::sqrt(std::abs(pivot));
                sum += pivot * own[k] * own[k];
            },
            [&](int k) {
                const double first = d(k, k), joint = d(k + 1, k), second = d(k + 1, k + 1), size = std::abs(joint);
                const double balance = std::max(std::abs(second), size) / std::max(std::abs(first), size);
                own[k] = random(start + k) * std::sqrt(balance / size);
                own[k + 1] = random(start + k + 1) / std::sqrt(balance * size);
                sum += first * own[k] * own[k] + 2 * joint * own[k] * own[k + 1] + second * own[k + 1] * own[k + 1];
            });
        return sum;
    }

    const Matrix& matrix_;
    const Analysis& a_;
    const Factor& factor_;
    const int threads_, team_ = team_for(matrix_.rows.entries(), threads_);
    unsigned round_ = 0;
};

/// Those of the matrix. Nothing where rounding errors may have turned signs of pivots.
std::optional<int> negative_eigenvalues(const Matrix& matrix, const Analysis& a, const Factor& factor, int threads)
{
    constexpr double even = 0.05;                       // errors hardly grow then, and small factorizations would take a quarter longer
    const Summary& summary = factor.summary;
    if (summary.perturbed > 0) {
        const System system{matrix, a, factor, {.threads = threads}};
        const auto replaced = a.plan.schur > 0 || factor.files ? nullptr : ReplacedPivots::of(system);
        return summary.negative + (replaced ? replaced->more_negative() : 0);
    }
    const double largest = std::max(summary.largest_pivot, factor.scaling ? 1 : factor.largest);
    if (summary.least_pivot > even * largest || !SignCheck(matrix, a, factor, threads).fails()) return summary.negative;
    return {};
}

} // namespace

void mend_inertia(const Matrix& matrix, const Analysis& a, Factor& factor, int threads)
{
    if (factor.type != MatrixType::real_symmetric) return;
    Summary& summary = factor.summary;
    std::optional<int> negative = negative_eigenvalues(matrix, a, factor, threads);
    if (!negative) {
        summary.perturbed = 1;
        if (factor.files || factor.options.single_precision || a.plan.schur > 0) return;
        bool lacks_memory = false;
        const auto other = other_factor({matrix, a, factor, threads}, Pivots::pairs, lacks_memory);
        if (other) negative = negative_eigenvalues(matrix, *other->analysis, other->factor, threads);
        if (!negative) return;
    }
    summary.positive += summary.negative - *negative;
    summary.negative = *negative;
}

} // namespace vx
