#pragma once

#include <cmath>
#include <cstdint>

#include "sparse/rows.h"

// What is asked of the caller's values.

namespace vx {

/// Doubles that make a number.
constexpr int parts(MatrixType type) { return is_complex(type) ? 2 : 1; }

/// The modulus of an entry, by its number in the caller's arrays.
inline double magnitude(const Matrix& matrix, std::int64_t entry)
{
    const double* a = matrix.values;
    if (!is_complex(matrix.type)) return std::abs(a[entry]);
    const double real = a[2 * entry], imaginary = a[2 * entry + 1], square = real * real + imaginary * imaginary;
    return square > 1e-280 && square < 1e280 ? std::sqrt(square) : std::hypot(real, imaginary);     // mostly the quick way
}

/// Calls work with a function that tells the same, made for real or for complex matrices: loops over many entries take half the time so.
template <class Work> decltype(auto) with_magnitudes(const Matrix& matrix, Work&& work)
{
    if (is_complex(matrix.type)) return work([matrix](std::int64_t entry) { return magnitude(matrix, entry); });
    return work([a = matrix.values](std::int64_t entry) { return std::abs(a[entry]); });
}

/// visit(equation, unknown, modulus) for the entries of op(A), those of triangles in both of their places.
template <class Visit> void for_each_entry(const Matrix& matrix, bool transposed, Visit&& visit)
{
    const Rows& rows = matrix.rows;
    const bool both = is_symmetric(matrix.type);
    with_magnitudes(matrix, [&](const auto& magnitude) {
        for (int i = 0; i < rows.n; ++i)
            for (int k = rows.first(i), end = rows.end(i); k < end; ++k) {
                const int j = rows.column(k);
                const double size = magnitude(k);
                if (both || !transposed) visit(i, j, size);
                if (both ? i != j : transposed) visit(j, i, size);
            }
    });
}

/// The largest modulus beside the diagonal.
double largest_off_diagonal(const Matrix& matrix);

/// What one pass over the values tells.
struct Survey {
    std::uint64_t fingerprint = 0;      // changes with the values: see sparse/fingerprint.h
    double largest = 0;                 // modulus, of the entries that were asked for; infinite when another one is no number
};
enum class Among { none, all, off_diagonal };
Survey survey(const Matrix& matrix, Among among);

std::uint64_t fingerprint(const Matrix& matrix);

} // namespace vx
