#include "solve/signs.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "base/random.h"
#include "base/vector.h"
#include "dense/ldl.h"
#include "solve/replaced_pivots.h"
#include "sparse/product.h"

namespace vx {

namespace {

/// Compares a matrix A with the product F of its factors: both have the same inertia unless some matrix between them is singular.
/// Vectors are in factor order, where F is D and A is M = L⁻¹·A·L⁻ᵀ, several after each other.
class SignCheck {
public:
    SignCheck(const Matrix& matrix, const Analysis& a, const Factor& factor, int threads)
        : matrix_(matrix), a_(a), factor_(factor), threads_(threads) {}

    /// |yᵀ·(M - D)·y| for a random y that gives each pivot a term of about 1. Where signs are wrong, |D|^-½·(M - D)·|D|^-½ has an eigenvalue of at
    /// least 1, and few y hide it.
    double difference()
    {
        Vectors x(a_.n);
        const double terms = choose(x.data());
        step(-3, 1, x.data(), x.data());                        // L⁻ᵀ·y
        return std::abs(square(x.data()) - terms);
    }

    /// How many negative eigenvalues A has more than F. Nothing when many pivots are wrong, or A is singular but for rounding errors.
    std::optional<int> missing_negative()
    {
        product_.emplace(matrix_, false, threads_);
        if (!find_wrong_pivots()) return {};
        const int count = int(wrong_.size());
        Vectors y(size(count)), x(size(count));
        std::fill_n(y.data(), y.size(), 0.0);
        for (int c = 0; c < count; ++c) y[size(c) + wrong_[c]] = 1;
        Vectors rest(y.size());
        leave(count, y.data(), rest.data());                    // M·rest is nearly zero at all other pivots
        for (int c = 0; c < count; ++c)
            for (const int k : wrong_) rest[size(c) + k] = y[size(c) + k];
        step(-3, count, rest.data(), x.data());
        return compare_inertia(count, x.data());
    }

private:
    using Vectors = Buffer<double>;
    static constexpr int most_wrong = 8;                        // wrong pivots

    /// Threads for the passes over the matrix and the pivots, from two milliseconds on.
    static int team_for(int entries, int threads)
    {
        const double milliseconds = entries / 3e5;
        return milliseconds < 2 ? 1 : worthwhile_threads(team_size(threads), milliseconds);
    }

    std::size_t size(int count) const { return std::size_t(a_.n) * count; }
    void step(int number, int count, const double* in, double* out) const
    {
        solve(a_, factor_, {.step = number, .threads = threads_}, count, in, out);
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
        return factor_.options.single_precision ? choose_as<float>(y) : choose_as<double>(y);
    }
    template <class T> double choose_as(double* y) const
    {
        return sum(a_.supernodes(), [=, this](std::int64_t s) { return choose_as<T>(int(s), y + a_.first(int(s))); }, team_);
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

    /// result := y - D⁻¹·M·y
    void leave(int count, const double* y, double* result)
    {
        Vectors x(size(count));
        step(-3, count, y, x.data());
        product_->multiply(count, x.data(), result);
        step(1, count, result, x.data());
        step(-2, count, x.data(), result);
        for_each_index(x.size(), [=](std::int64_t i) { result[i] = y[i] - result[i]; });
    }

    /// Finds pivots that leave much of a random vector. Returns false when they are too many.
    bool find_wrong_pivots()
    {
        constexpr double largest_rest = 0.01;
        Vectors y(a_.n), rest(a_.n);
        for (;;) {
            choose(y.data());
            for (const int k : wrong_) y[k] = 0;
            leave(1, y.data(), rest.data());
            for (const int k : wrong_) rest[k] = 0;
            const std::size_t before = wrong_.size();
            for (int k = 0; k < a_.n; ++k) {
                if (std::abs(rest[k]) <= largest_rest * std::abs(y[k])) continue;
                if (wrong_.size() + 2 > most_wrong) return false;
                const auto [first, width] = pivot_of(k);
                for (int i = first; i < first + width; ++i)
                    if (y[i] != 0) wrong_.push_back(i), y[i] = rest[i] = 0;
            }
            if (wrong_.size() == before) return before > 0;
        }
    }

    /// Where the pivot begins that column k belongs to, and how wide it is.
    std::pair<int, int> pivot_of(int k) const
    {
        const int* const pivot = factor_.row_pivot.data();
        std::pair<int, int> result{k, 1};
        const int s = a_.supernode_of[k], start = a_.first(s);
        for_each_pivot(pivot + start, a_.width(s), [](int) {},
                       [&](int i) { if (k == start + i || k == start + i + 1) result = {start + i, 2}; });
        return result;
    }

    /// The negative eigenvalues of Xᵀ·A·X, less the negative ones of the wrong pivots. Errors of X count by their squares alone.
    std::optional<int> compare_inertia(int count, const double* x)
    {
        Vectors ax(size(count)), sizes(size(count));
        std::vector<Fit> unused(count);
        product_->residual(count, x, nullptr, ax.data(), unused.data(), sizes.data());
        double g[most_wrong * most_wrong], noise = 0;
        for (int j = 0; j < count; ++j) {
            for (int i = j; i < count; ++i) g[i + j * count] = dot(a_.n, x + size(i), ax.data() + size(j));
            const auto term = [own = x + size(j), all = sizes.data() + size(j)](std::int64_t i) { return std::abs(own[i]) * all[i]; };
            noise = std::max(noise, sum(a_.n, term));
        }
        noise *= 8 * std::numeric_limits<double>::epsilon();
        int pivot[most_wrong], negative = 0;
        bool clear = true;
        const Block<double> d(g, count, count, count);
        factorize_ldl<DoubleField>(PivotRule::bunch_kaufman, d, pivot, TinyPivot<double>(0));
        for_each_pivot(pivot, count, [&](int k) { clear &= std::abs(d(k, k)) > noise, negative += d(k, k) < 0; },
                       [&](int k) { clear &= std::abs(d(k + 1, k)) > noise, ++negative; });
        if (!clear) return {};
        for (const int k : wrong_) negative -= is_negative(k);
        return negative;
    }

    /// One of the two of a 2×2 pivot is.
    bool is_negative(int k) const
    {
        const auto [first, width] = pivot_of(k);
        const int s = a_.supernode_of[k];
        return width == 2 ? k == first : factor_.pivots<double>(a_, s)(k - a_.first(s), k - a_.first(s)) < 0;
    }

    const Matrix& matrix_;
    const Analysis& a_;
    const Factor& factor_;
    const int threads_, team_ = team_for(matrix_.rows.entries(), threads_);
    std::optional<Product> product_;
    std::vector<int> wrong_;
    unsigned round_ = 0;
};

} // namespace

void mend_inertia(const Matrix& matrix, const Analysis& a, Factor& factor, int threads)
{
    constexpr double even = 0.05;                       // errors hardly grow then, and small factorizations would take a quarter longer
    Summary& summary = factor.summary;
    if (factor.type != MatrixType::real_symmetric) return;
    if (summary.perturbed > 0) {
        const System system{matrix, a, factor, {.threads = threads}};
        const auto replaced = a.plan.schur > 0 || factor.files ? nullptr : ReplacedPivots::of(system);
        const int more = replaced ? replaced->more_negative() : 0;
        summary.negative += more;
        summary.positive -= more;
        return;
    }
    const double largest = std::max(summary.largest_pivot, factor.scaling ? 1 : factor.largest);
    if (summary.least_pivot > even * largest) return;
    // One direction in 120 has so small a part of an eigenvector that the first look misses it, one pair in 200 that both do.
    SignCheck check(matrix, a, factor, threads);
    const double first = check.difference();
    if (first < 1e-4 || first + check.difference() < 0.01) return;
    summary.perturbed = 1;
    if (factor.files || factor.options.single_precision || a.plan.schur > 0) return;
    if (const std::optional<int> missing = check.missing_negative()) {
        summary.negative += *missing;
        summary.positive -= *missing;
    }
}

} // namespace vx
