#include "solve/sizes.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "sparse/product.h"
#include "sparse/values.h"

namespace vx {

namespace {

std::vector<double> inverse(std::vector<double> factors)
{
    for (double& factor : factors) factor = 1 / factor;
    return factors;
}

} // namespace

Sizes fitted_to(const Matrix& matrix, bool transposed)
{
    Scaling fitted = equalized(matrix, matrix.rows.n);
    if (transposed) std::swap(fitted.row, fitted.column);
    return {inverse(std::move(fitted.row)), inverse(std::move(fitted.column))};
}

Sizes sizes_of(const Scaling* scaling, int n, bool transposed)
{
    if (!scaling) return {std::vector<double>(n, 1), std::vector<double>(n, 1)};
    return {inverse(transposed ? scaling->column : scaling->row), inverse(transposed ? scaling->row : scaling->column)};
}

Sizes sizes_by_row(const Matrix& matrix)
{
    Sizes found{std::vector<double>(matrix.rows.n), std::vector<double>(matrix.rows.n)};
    for_each_entry(matrix, false, [&](int i, int, double size) { found.row[i] = std::max(found.row[i], size); });
    std::ranges::replace(found.row, 0., 1.);
    for_each_entry(matrix, false, [&](int i, int j, double size) { found.column[j] = std::max(found.column[j], size / found.row[i]); });
    std::ranges::replace(found.column, 0., 1.);
    return found;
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
    return scaling_by({inverse(std::move(sizes.row)), inverse(std::move(sizes.column))});
}

std::shared_ptr<const Scaling> scaling_for_new_units(const Scaling* old, const Matrix& matrix)
{
    const int n = matrix.rows.n;
    const std::vector<double> ones(n, 1);
    const Scaling before = old ? *old : Scaling{ones, ones};
    Scaling now = before;
    equalize(matrix, n, now);
    const auto same = [](double x, double y) { return x < 1e3 * y && y < 1e3 * x; };        // the root of what is left
    if (std::ranges::equal(now.row, before.row, same) && std::ranges::equal(now.column, before.column, same)) return nullptr;
    return scaling_by(equalized(matrix, n));
}

} // namespace vx
