#include "order/weights.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <numbers>

#include "base/vectorized.h"
#include "sparse/group.h"
#include "sparse/values.h"

namespace vx {

namespace {

constexpr double largest = std::numeric_limits<double>::max();

/// Takes positive numbers, with an error of a few units in the last place. Much quicker than one call for each.
VECTORIZED void take_logarithms(double* x, std::int64_t count)
{
    constexpr double least_normal = 0x1p-1022, lift = 0x1p54, shifter = 0x1p52;
    constexpr std::uint64_t root_half = 0x3fe6a09e667f3bcd;             // the bits of sqrt(0.5)
    for (std::int64_t k = 0; k < count; ++k) {
        const bool subnormal = x[k] < least_normal;
        const auto bits = std::bit_cast<std::uint64_t>(subnormal ? x[k] * lift : x[k]);
        // x = 2^exponent · m with sqrt(0.5) <= m < sqrt(2), and log m is twice the area tangent of (m - 1) / (m + 1).
        const std::uint64_t biased = (bits - root_half + (std::uint64_t(2048) << 52)) >> 52;
        const double exponent = std::bit_cast<double>(biased | std::bit_cast<std::uint64_t>(shifter)) - (shifter + 2048) - (subnormal ? 54 : 0);
        const double m = std::bit_cast<double>(bits - ((biased - 2048) << 52));
        const double s = (m - 1) / (m + 1), z = s * s;
        const double sum = (((((((((z / 21 + 1.0 / 19) * z + 1.0 / 17) * z + 1.0 / 15) * z + 1.0 / 13) * z + 1.0 / 11) * z + 1.0 / 9) * z +
                                1.0 / 7) * z + 1.0 / 5) * z + 1.0 / 3) * z;
        x[k] = exponent * std::numbers::ln2 + 2 * (s + s * sum);
    }
}

/// The weights of a leading block whose upper triangle is stored.
Weights mirror_weights(const Matrix& matrix, int leading, int threads)
{
    const Rows& source = matrix.rows;
    const int chunks = chunks_for(threads, source.entries());
    const std::vector<int> cuts = even_cuts(std::span(source.start, leading + 1), chunks);
    const auto produce = [&](int chunk, const auto& emit) {
        for (int i = cuts[chunk]; i < cuts[chunk + 1]; ++i)
            for (int k = source.first(i); k < source.end(i); ++k) {
                const int j = source.column(k);
                const double size = magnitude(matrix, k);
                if (j >= leading || !(size > 0 && size <= largest)) continue;
                emit(i, j, size);
                if (i != j) emit(j, i, size);
            }
    };
    Weights result;
    result.columns = leading;
    result.symmetric = true;
    const auto allocate = [&](std::int64_t count) {
        result.column = Buffer<int>(count);
        result.weight = Buffer<double>(count);
    };
    group_by_key(result.start, leading, chunks, produce, allocate, [&](std::int64_t at, int column, double size) {
        result.column[at] = column;
        result.weight[at] = size;
    });
    take_logarithms(result.weight.data(), result.start.back());
    return result;
}

/// The weights of the first rows and columns of a matrix whose entries are stored in the order that is wanted.
Weights copy_weights(const Matrix& matrix, int rows, int columns)
{
    const Rows source = matrix.rows;
    const int entries = rows > 0 ? source.end(rows - 1) : 0;
    Weights result;
    result.columns = columns;
    result.start.resize(rows + 1);
    result.column = Buffer<int>(entries);
    result.weight = Buffer<double>(entries);
    int* const column = result.column.data();
    double* const weight = result.weight.data();
    int kept = 0;
    with_magnitudes(matrix, [&](const auto& magnitude) {
        for (int i = 0; i < rows; ++i) {
            for (int k = source.first(i), end = source.end(i); k < end; ++k) {
                const int j = source.column(k);
                const double size = magnitude(k);
                column[kept] = j;
                weight[kept] = size;
                kept += int(j < columns) & int(size > 0) & int(size <= largest);
            }
            result.start[i + 1] = kept;
        }
    });
    take_logarithms(weight, kept);
    return result;
}

} // namespace

Weights log_magnitudes(const Matrix& matrix, int leading, int threads)
{
    return is_symmetric(matrix.type) ? mirror_weights(matrix, leading, threads) : copy_weights(matrix, leading, leading);
}

Weights log_stored(const Matrix& matrix, int columns) { return copy_weights(matrix, matrix.rows.n, columns); }

Weights weights_from(const Rows& rows, int columns, const double* values)
{
    Weights result{columns, {rows.start, rows.start + rows.n + 1}, Buffer<int>(rows.entries()), Buffer<double>(rows.entries())};
    std::copy_n(rows.index, rows.entries(), result.column.data());
    std::copy_n(values, rows.entries(), result.weight.data());
    return result;
}

} // namespace vx
