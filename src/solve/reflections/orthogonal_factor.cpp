#include "solve/reflections/orthogonal_factor.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <new>
#include <numbers>
#include <utility>

#include "base/free_memory.h"
#include "solve/reflections/orthogonal_solve.h"
#include "sparse/permutation.h"
#include "sparse/values.h"

namespace vx {

namespace {

/// The system grants more than it has, and ends processes that use it.
void check_memory(const OrthogonalStructure& structure, MatrixType type)
{
    constexpr double always_there = 1e8, all = 3;       // bytes; times the factor: in other units, and what fronts pass on
    const double bytes = all * structure.values * parts(type) * sizeof(double);
    if (bytes > always_there && bytes > available_memory()) throw std::bad_alloc();
}

} // namespace

std::shared_ptr<const OrthogonalFactor> OrthogonalFactor::of(const Matrix& general, int threads, double most_work,
                                                             std::shared_ptr<const OrthogonalStructure> earlier)
{
    const bool is_known = earlier && earlier->pattern.matches(general.rows);
    const auto structure = is_known ? std::move(earlier) : std::make_shared<const OrthogonalStructure>(general, threads);
    if (structure->work > most_work) return nullptr;
    check_memory(*structure, general.type);
    const auto make = [&](Sizes sizes) { return std::shared_ptr<const OrthogonalFactor>(new OrthogonalFactor(structure, general, std::move(sizes), threads)); };
    auto result = make(sizes_by_row(general));          // large numbers may hide what is small beside them, but for their own row
    constexpr double good = 1e9, beyond_doubt = 1e6;    // condition, at most: of regular matrices, and where columns are missing
    if (result->condition_ <= (result->missing_ > 0 ? beyond_doubt : good)) return result;
    auto other = make(fitted_to(general));
    constexpr double regular = 1e14;                    // above that, a column ought to be missing
    const auto lack = [](const auto& factor) { return std::pair(factor->missing_ + (factor->condition_ > regular), factor->condition_); };
    return lack(other) < lack(result) ? other : result;
}

OrthogonalFactor::OrthogonalFactor(std::shared_ptr<const OrthogonalStructure> structure, const Matrix& general, Sizes sizes, int threads)
    : structure(std::move(structure)), sizes_(std::move(sizes))
{
    is_complex(general.type) ? factorize<Complex>(general, threads) : factorize<double>(general, threads);
}

template <class T> void OrthogonalFactor::factorize(const Matrix& general, int threads)
{
    const OrthogonalStructure& s = *structure;
    const Fronts<T>& fronts = fronts_.emplace<Fronts<T>>(eliminate<T>(s, general, sizes_, threads));
    double largest = 0;                                 // pivot
    for (int t = 0; t < s.supernodes(); ++t) {
        const Front<T>& front = fronts[t];
        missing_ += int(front.missing.size());
        front.each_pivot(s.width(t), [&](int k, int) { largest = std::max(largest, std::abs(front.upper[k + k * std::size_t(s.width(t))])); });
    }
    condition_ = largest * inverse_norm(s, fronts);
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
