#include "solve/reflections/orthogonal_factor.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <new>
#include <numbers>
#include <utility>

#include "base/free_memory.h"
#include "solve/condition.h"
#include "solve/reflections/orthogonal_solve.h"
#include "sparse/permutation.h"
#include "sparse/values.h"

namespace vx {

namespace {

constexpr double regular = 3e15, good = 1e10;           // condition, at most; that of singular matrices becomes 1e16 and more

/// The system grants more than it has, and ends processes that use it.
void check_memory(const OrthogonalStructure& structure, MatrixType type)
{
    constexpr double always_there = 1e8, all = 3;       // bytes; times the factor: in other units, and what fronts pass on
    const double bytes = all * structure.values * parts(type) * sizeof(double);
    if (bytes > always_there && bytes > available_memory()) throw std::bad_alloc();
}

/// Whether rows or columns are in other units, by many orders.
bool differ(const Sizes& x, const Sizes& y)
{
    constexpr double much = 1e4;
    const auto range = [](const std::vector<double>& x, const std::vector<double>& y) {
        double least = std::numeric_limits<double>::infinity(), largest = 0;
        for (std::size_t i = 0; i < x.size(); ++i) {
            least = std::min(least, x[i] / y[i]);
            largest = std::max(largest, x[i] / y[i]);
        }
        return largest / least;
    };
    return range(x.row, y.row) > much || range(x.column, y.column) > much;
}

} // namespace

std::shared_ptr<const OrthogonalFactor> OrthogonalFactor::of(const Matrix& general, int threads, double most_work,
                                                             std::shared_ptr<const OrthogonalStructure> earlier)
{
    const bool is_known = earlier && earlier->pattern.matches(general.rows);
    const auto structure = is_known ? std::move(earlier) : std::make_shared<const OrthogonalStructure>(general, threads);
    if (structure->work > most_work) return nullptr;
    check_memory(*structure, general.type);
    const auto make = [&](Sizes sizes) { return std::shared_ptr<OrthogonalFactor>(new OrthogonalFactor(structure, general, std::move(sizes), threads)); };
    // Units in which each row and column has a large entry at a place of its own hide no small ones. Where some of these entries had to be small,
    // others are better.
    const auto scaling = rescale(general, {.type = general.type, .matching = Plan::Matching::pairs, .scaling = true});
    Sizes fitted = fitted_to(general);
    if (!scaling) return make(std::move(fitted));
    auto result = make(sizes_of(scaling.get(), general.rows.n));
    const bool is_regular = result->missing_ == 0 && result->condition_ <= regular;
    if (is_regular && !differ(result->sizes_, fitted)) return result;
    const double condition = is_regular ? result->condition_in(fitted) : 0;
    const bool is_best = is_regular ? result->condition_ <= good || condition > 1e-2 * result->condition_ : result->is_singular_in(fitted, general);
    if (is_best) return result;
    auto other = make(std::move(fitted));
    return other->missing_ < result->missing_ || (other->missing_ == 0 && other->condition_ < result->condition_) ? other : result;
}

/// Whether the matrix makes nothing but rounding errors of a missing column and those that it depends on.
bool OrthogonalFactor::is_singular_in(const Sizes& sizes, const Matrix& general) const
{
    constexpr double noise = 3e-15;
    if (doubtful_ == -1) return false;
    return std::visit([&]<class T>(const Fronts<T>&) {
        const Rows& rows = general.rows;
        const T* const values = reinterpret_cast<const T*>(general.values);
        std::vector<T> v(rows.n);
        for (int i = 0; i < rows.n; ++i)
            for (int k = rows.first(i); k < rows.end(i); ++k)
                if (rows.column(k) == doubtful_) v[i] = values[k];
        solve(false, 1, reinterpret_cast<double*>(v.data()));
        v[doubtful_] = -1;
        double left = 0, size = 0;
        for (int i = 0; i < rows.n; ++i) {
            T sum = 0;
            for (int k = rows.first(i); k < rows.end(i); ++k) sum += values[k] * v[rows.column(k)];
            left += std::norm(sum / sizes.row[i]);
            size += std::norm(v[i] * sizes.column[i]);
        }
        return std::sqrt(left) <= noise * std::sqrt(size);
    }, fronts_);
}

/// That of the maximum norm, nearly. Entries are at most 1 there.
double OrthogonalFactor::condition_in(const Sizes& sizes) const
{
    const int n = int(sizes.row.size()), parts = std::holds_alternative<Fronts<Complex>>(fronts_) ? 2 : 1;
    const auto multiply = [&](const std::vector<double>& before, bool transposed, const std::vector<double>& after, double* v) {
        for (int i = 0; i < parts * n; ++i) v[i] *= before[i / parts];
        solve(transposed, 1, v);
        for (int i = 0; i < parts * n; ++i) v[i] *= after[i / parts];
    };
    return estimate_norm(std::size_t(n) * parts, [&](double* v) { multiply(sizes.row, false, sizes.column, v); },
                         [&](double* v) { multiply(sizes.column, true, sizes.row, v); });
}

OrthogonalFactor::OrthogonalFactor(std::shared_ptr<const OrthogonalStructure> structure, const Matrix& general, Sizes sizes, int threads)
    : structure(std::move(structure)), sizes_(std::move(sizes))
{
    is_complex(general.type) ? factorize<Complex>(general, threads) : factorize<double>(general, threads);
}

/// What is left of a column that depends on others may be more than usual rounding errors, and that of a regular one little more. So much counts as
/// nothing at first, until a column turns out to be regular. And where the factor remains singular, the column that makes it so is left out.
template <class T> void OrthogonalFactor::factorize(const Matrix& general, int threads)
{
    constexpr double usual = 1e-14, suspicious = 1e-13;
    const OrthogonalStructure& s = *structure;
    std::vector<int> dependent;
    const auto try_with = [&](double rounding) {
        fronts_ = Fronts<T>();                          // gives back those of the last round
        fronts_ = eliminate<T>(s, general, sizes_, {rounding, dependent}, threads);
        return look_at_pivots<T>(dependent);
    };
    double largest = try_with(suspicious);
    if (missing_ > 0 && !is_singular_in(sizes_, general)) {
        dependent.clear();
        largest = try_with(usual);
    }
    int next = -1;
    const auto estimate_condition = [&] { condition_ = largest * inverse_norm(s, std::get<Fronts<T>>(fronts_), next); };
    estimate_condition();
    if (missing_ > 0 || !(condition_ > regular) || next == -1) return;
    dependent.push_back(next);
    largest = try_with(usual);
    if (doubtful_ == -1 && s.perm[next] < general.rows.n) doubtful_ = s.perm[next];
    estimate_condition();
}

/// Notes which columns are missing. Returns the largest pivot.
template <class T> double OrthogonalFactor::look_at_pivots(std::vector<int>& missing)
{
    const OrthogonalStructure& s = *structure;
    const auto& fronts = std::get<Fronts<T>>(fronts_);
    double largest = 0, rest = 0;
    missing.clear();
    doubtful_ = -1;
    for (int t = 0; t < s.supernodes(); ++t) {
        const Front<T>& front = fronts[t];
        for (const int k : front.missing) missing.push_back(s.first(t) + k);
        front.each_pivot(s.width(t), [&](int k, int) { largest = std::max(largest, std::abs(front.upper[k + k * std::size_t(s.width(t))])); });
        if (front.doubtful == -1 || front.rest < rest) continue;
        if (const int column = s.perm[s.first(t) + front.doubtful]; column < int(sizes_.row.size())) {          // else one of a long equation
            doubtful_ = column;
            rest = front.rest;
        }
    }
    missing_ = int(missing.size());
    return largest;
}

void OrthogonalFactor::solve(bool transposed, int columns, double* x) const
{
    const int n = int(sizes_.row.size());
    std::visit([&]<class T>(const Fronts<T>& fronts) {
        vx::solve(*structure, fronts, sizes_, transposed, Block<T>(reinterpret_cast<T*>(x), n, columns, n));
    }, fronts_);
}

/// Each reflection and each exchange of rows changes the sign, and so does each piece that an equation was cut into: with the pieces added up, the new unknowns
/// have a triangle with -1 on its diagonal.
Determinant OrthogonalFactor::determinant() const
{
    if (missing_ > 0) return {.log = -std::numeric_limits<double>::infinity()};
    const OrthogonalStructure& s = *structure;
    Determinant result;
    for (const std::vector<double>* sizes : {&sizes_.row, &sizes_.column})
        for (const double size : *sizes) result.log += std::log(size);
    std::vector<int> row_of(s.n);                       // by unknown, in the order of the matrix: where R has its equation. Pieces belong to their new unknown
    bool is_odd = (s.n - sizes_.row.size()) % 2 == 1;
    std::visit([&](const auto& fronts) {
        for (int t = 0; t < s.supernodes(); ++t) {
            const auto& front = fronts[t];
            for (const auto& panel : front.panels) {
                const auto reflections = front.reflections(panel);
                for (int k = 0; k < panel.count; ++k) is_odd ^= std::abs(reflections.factor[k]) > 0;
            }
            front.each_pivot(s.width(t), [&](int k, int row) {
                const auto pivot = front.upper[k + k * std::size_t(s.width(t))];
                result.log += std::log(std::abs(pivot));
                result.phase += std::arg(pivot);
                row_of[s.perm[s.first(t) + k]] = front.equation[row];
            });
        }
    }, fronts_);
    std::vector<int> number(s.n);                       // by equation: its own among the unknowns
    for (int t = 0; t < s.supernodes(); ++t)
        for (int i = s.first_equation[t]; i < s.first_equation[t + 1]; ++i) {
            number[i] = s.row[i];
            for (int k = s.start[i]; number[i] < 0; ++k)
                if (s.items[k].entry == OrthogonalStructure::minus_one) number[i] = s.perm[s.rows(t)[s.items[k].place]];
        }
    for (int& row : row_of) row = number[row];
    result.phase = std::remainder(result.phase + (is_odd != vx::is_odd(row_of) ? std::numbers::pi : 0), 2 * std::numbers::pi);
    return result;
}

} // namespace vx
