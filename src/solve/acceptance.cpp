#include "solve/acceptance.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "solve/sizes.h"
#include "sparse/values.h"

namespace vx {

namespace {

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

} // namespace

bool are_useful_in_all(const Matrix& matrix, Product& product, const Standard& standard, bool transposed, const double* b, const double* x,
                       std::vector<Fit> fits)
{
    const Sizes sizes = fitted_to(matrix, 8);
    return are_useful(matrix, product, standard, transposed ? sizes.column : sizes.row, b, x, fits);
}

bool leave_little_in_all(const Matrix& matrix, Product& product, bool transposed, const double* b, const double* x, const std::vector<Fit>& fits)
{
    if (!std::ranges::all_of(fits, [](const Fit& fit) { return fit.backward <= ErrorBounds::exact; })) return false;
    const Sizes sizes = fitted_to(matrix, 8);
    const auto is_little = [](const Fit& fit) { return fit.residual <= 1e-4 * fit.right_side; };
    return std::ranges::all_of(compare_carefully(matrix, product, transposed ? sizes.column : sizes.row, fits.size(), b, x), is_little);
}

bool are_solutions(const Matrix& matrix, Product& product, const Standard& standard, bool transposed, const double* b, const double* x,
                   std::vector<Fit>& fits)
{
    if (are_useful(matrix, product, standard, std::vector<double>(matrix.rows.n, 1), b, x, fits)) return true;
    // The largest equations may hold nothing but noise.
    return std::ranges::all_of(fits, standard.is_exact) && are_useful_in_all(matrix, product, standard, transposed, b, x, fits);
}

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

bool has_drowned(const Matrix& matrix, Product& product, std::vector<Fit> fits, const double* b, const double* x, double little, double noise)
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

} // namespace vx
