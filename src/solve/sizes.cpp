#include "solve/sizes.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/vectorized.h"

namespace vx {

namespace {

std::vector<double> inverse(std::vector<double> factors)
{
    for (double& factor : factors) factor = 1 / factor;
    return factors;
}

/// largest: what they leave of the largest entries.
VECTORIZED void adjust(std::vector<double>& sizes, const std::vector<double>& largest)
{
    double* const size = sizes.data();
    const double* const left = largest.data();
    for (std::size_t i = 0, count = sizes.size(); i < count; ++i) size[i] *= std::sqrt(left[i] > 0 ? left[i] : 1);
}

Sizes all_equal(int n) { return {std::vector<double>(n, 1), std::vector<double>(n, 1)}; }

} // namespace

void fit_sizes(Sizes& sizes, const Matrix& matrix, int passes)
{
    const Rows& rows = matrix.rows;
    const bool triangle = is_symmetric(matrix.type);
    std::vector<double> row(rows.n), column(rows.n), inverse(rows.n);
    for (; passes > 0; --passes) {
        std::ranges::fill(row, 0);
        std::ranges::fill(column, 0);
        std::ranges::transform(sizes.column, inverse.begin(), [](double size) { return 1 / size; });
        const auto raise = [](double& largest, double size) { largest = std::max(largest, size); };
        with_magnitudes(matrix, [&, across = inverse.data(), beside = triangle ? row.data() : column.data()](const auto& magnitude) {
            for (int i = 0; i < rows.n; ++i) {
                const double own = 1 / sizes.row[i];
                double largest = row[i];
                for (int k = rows.first(i), end = rows.end(i); k < end; ++k) {
                    const int j = rows.column(k);
                    const double size = magnitude(k) * own * across[j];
                    raise(largest, size);
                    raise(beside[j], size);
                }
                row[i] = largest;
            }
        });
        if (triangle) column = row;
        adjust(sizes.row, row);
        adjust(sizes.column, column);
    }
}

Sizes fitted_to(const Matrix& matrix)
{
    Sizes sizes = all_equal(matrix.rows.n);
    fit_sizes(sizes, matrix, 8);
    return sizes;
}

Sizes sizes_of(const Scaling* scaling, int n)
{
    return scaling ? Sizes{inverse(scaling->row), inverse(scaling->column)} : all_equal(n);
}

double largest_scaled(const Matrix& matrix, const Scaling* scaling)
{
    double largest = 0;
    for (int i = 0; i < matrix.rows.n; ++i)
        for (int k = matrix.rows.first(i); k < matrix.rows.end(i); ++k) {
            const double size = magnitude(matrix, k) * (scaling ? scaling->row[i] * scaling->column[matrix.rows.column(k)] : 1);
            if (!std::isfinite(size)) return size;
            largest = std::max(largest, size);
        }
    return largest;
}

std::shared_ptr<const Scaling> scaling_by_sizes(Sizes sizes)
{
    return scaling_by(inverse(std::move(sizes.row)), inverse(std::move(sizes.column)));
}

std::shared_ptr<const Scaling> scaling_for_new_units(const Scaling* old, const Matrix& matrix)
{
    const Sizes before = sizes_of(old, matrix.rows.n);
    Sizes sizes = before;
    fit_sizes(sizes, matrix, 1);
    const auto same = [](double x, double y) { return x < 1e3 * y && y < 1e3 * x; };        // the root of what is left
    if (std::ranges::equal(sizes.row, before.row, same) && std::ranges::equal(sizes.column, before.column, same)) return nullptr;
    return scaling_by_sizes(fitted_to(matrix));
}

} // namespace vx
