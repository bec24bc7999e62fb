#include "sparse/values.h"

#include <algorithm>
#include <complex>
#include <limits>
#include <numeric>
#include <vector>

#include "base/vectorized.h"
#include "sparse/fingerprint.h"

namespace vx {

namespace {

/// The largest modulus; what is not a number doesn't count.
VECTORIZED double largest_modulus(const double* values, std::int64_t count)
{
    constexpr int lanes = 16;
    double largest[lanes] = {};
    const auto see = [&](int lane, double size) INLINED { largest[lane] = size > largest[lane] ? size : largest[lane]; };
    std::int64_t k = 0;
    for (; k + lanes <= count; k += lanes)
        for (int lane = 0; lane < lanes; ++lane) see(lane, std::abs(values[k + lane]));
    for (int lane = 0; k < count; ++k, ++lane) see(lane, std::abs(values[k]));
    return *std::max_element(largest, largest + lanes);
}

VECTORIZED bool are_finite(const double* values, std::int64_t count)
{
    constexpr int lanes = 32;
    double sum[lanes] = {};
    std::int64_t k = 0;
    for (; k + lanes <= count; k += lanes)
        for (int lane = 0; lane < lanes; ++lane) sum[lane] += 0 * values[k + lane];
    for (; k < count; ++k) sum[0] += 0 * values[k];
    return std::accumulate(sum, sum + lanes, 0.) == 0;
}

int row_of(const Rows& rows, std::int64_t entry)
{
    return int(std::upper_bound(rows.start, rows.start + rows.n, entry + rows.base) - rows.start) - 1;
}

/// The largest modulus beside the diagonal of real values, among the entries first .. end-1.
double largest_beside_diagonal(const Rows& rows, const double* values, std::int64_t first, std::int64_t end)
{
    double largest = 0;
    int i = row_of(rows, first);
    for (std::int64_t k = first; k < end; ++i)
        for (const std::int64_t next = std::min<std::int64_t>(rows.end(i), end); k < next; ++k) {
            const double size = rows.column(int(k)) == i ? 0 : std::abs(values[k]);
            largest = size > largest ? size : largest;
        }
    return largest;
}

/// The largest modulus among the entries first .. end-1, as std::abs() gives it.
double find_largest(const Matrix& matrix, std::int64_t first, std::int64_t end, Among among)
{
    // The largest entry of a positive definite matrix is real.
    if (const int parts = vx::parts(matrix.type); among == Among::all && (parts == 1 || is_positive(matrix.type)))
        return largest_modulus(matrix.values + parts * first, parts * (end - first));
    const Rows& rows = matrix.rows;
    if (!is_complex(matrix.type)) return largest_beside_diagonal(rows, matrix.values, first, end);
    const auto* const pairs = reinterpret_cast<const std::complex<double>*>(matrix.values);
    double largest = 0, nearly = 0;
    const auto see = [&](std::int64_t k) {
        const double size = magnitude(matrix, k);
        if (!(size > nearly)) return;
        largest = std::max(largest, std::abs(pairs[k]));
        nearly = largest * (1 - 0x1p-50);
    };
    if (among == Among::all) {
        for (std::int64_t k = first; k < end; ++k) see(k);
        return largest;
    }
    int i = row_of(rows, first);
    for (std::int64_t k = first; k < end; ++i)
        for (const std::int64_t next = std::min<std::int64_t>(rows.end(i), end); k < next; ++k)
            if (rows.column(int(k)) != i) see(k);
    return largest;
}

} // namespace

double largest_off_diagonal(const Matrix& matrix) { return find_largest(matrix, 0, matrix.rows.entries(), Among::off_diagonal); }

std::uint64_t fingerprint(const Matrix& matrix) { return digest(matrix.values, matrix.rows.entries() * std::size_t(parts(matrix.type)) * sizeof(double)); }

Survey survey(const Matrix& matrix, Among among)
{
    const int parts = vx::parts(matrix.type);
    const std::size_t entries = matrix.rows.entries(), size = parts * sizeof(double), length = piece_bytes / size;
    std::vector<double> largest(entries / length + 1);
    const std::uint64_t fingerprint = digest(matrix.values, entries * size, [&](std::size_t piece) {
        const std::size_t first = piece * length, end = std::min(entries, first + length);
        if (among != Among::none) largest[piece] = find_largest(matrix, first, end, among);
        // In other types, what is no number reaches a pivot.
        if ((among != Among::all || is_hermitian(matrix.type)) && !are_finite(matrix.values + first * parts, (end - first) * parts))
            largest[piece] = std::numeric_limits<double>::infinity();
    });
    return {fingerprint, std::ranges::max(largest)};
}

} // namespace vx
