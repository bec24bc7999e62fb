#pragma once

#include <array>
#include <cmath>
#include <cstddef>
#include <span>

#include "base/field.h"

namespace vx {

// How much the inverse of a unit triangular factor L grows, seen while L is computed column by column. y solves L·y = b, where
// each b_k is 1 or -1, whichever makes y grow. z gathers by row what finished columns bring into it, so that
//
//     y_k = b_k - z_k,  then  z_j := z_j + l_jk·y_k  for all j > k
//
// Columns may come before the division by their pivot. When rows change places, z changes with them.

/// The rows of one or two columns in any order, and the values of each by row. Rows up to the pivots are passed over.
template <class T, std::size_t width = 1> struct ListedColumns {
    std::span<const int> rows;
    std::array<const T*, width> value;
};

/// visit(j, l_jk) for the rows below k.
template <class Visit> void for_rows_below(const ListedColumns<double>& column, int k, Visit&& visit)
{
    for (const int j : column.rows)
        if (j > k) visit(j, column.value[0][j]);
}

// The estimate that is updated at once.

struct GrowthStep {
    double size;            // 1 + |z_k|: how large y_k can be
    double multiplier;      // z has got multiplier times the column
};

/// Whether z gathers what is added or its modulus, so that it never shrinks.
enum class Gather { values, moduli };

/// The step of column k; l_jk is factor times the value that the column has. The first column has no step: z begins as factor
/// times its values. An infinite factor, which a pivot of 0 has, means infinite growth and leaves z as it was.
template <Gather what, class Column> GrowthStep grow(const Column& column, double* z, int k, double factor = 1)
{
    if (std::isinf(factor)) return {std::abs(factor), 0};
    const double size = 1 + std::abs(z[k]), plus = (1 - z[k]) * factor, minus = (-1 - z[k]) * factor;
    double after_plus = 0, after_minus = 0;
    for_rows_below(column, k, [&](int j, double value) {
        after_plus += std::abs(z[j] + value * plus);
        after_minus += std::abs(z[j] + value * minus);
    });
    const double chosen = after_plus > after_minus ? plus : minus;
    for_rows_below(column, k, [&](int j, double value) {
        const double added = value * chosen;
        z[j] += what == Gather::moduli ? std::abs(added) : added;
    });
    return {size, chosen};
}

/// Takes the last step back, for a pivot that has to wait.
template <class Column> void take_back(const Column& column, double* z, int k, double multiplier)
{
    for_rows_below(column, k, [&](int j, double value) { z[j] -= value * multiplier; });
}

// The estimate that leaves z alone until a pivot of one or two columns is accepted, for double and Complex. The values are those
// before the division by the pivot; value[0][k] and, for two columns, value[0][k + 1] and value[1][k + 1] are the pivot itself.

/// How the signs in b are chosen. The first three take the largest sum of |z| afterwards, the others count rows that grow; from
/// none on there is no estimate.
enum class GrowthStrategy : unsigned { sum, sum_scaled, sum_shifted, bounded_rows, rows, rows_again, none };

template <class T, std::size_t width> struct GrowthEstimate {
    double size = 0;                        // beyond the bound, the pivot had better wait
    std::array<T, width> multiplier{};      // for commit_growth
    bool judged = false;                    // whether there are the following values
    std::array<double, width> step{};       // what the step contributes to the condition of the factor
};

/// z has zeros before the first pivot. bound: the largest size that is wanted, for bounded_rows. A singular pivot has infinite
/// growth.
template <class T, std::size_t width>
GrowthEstimate<T, width> estimate_growth(const ListedColumns<T, width>& columns, const T* z, int k, GrowthStrategy strategy,
                                         double bound);

template <class T, std::size_t width>
void commit_growth(const ListedColumns<T, width>& columns, T* z, int k, const std::array<T, width>& multiplier)
{
    for (const int j : columns.rows) {
        if (j < k + int(width)) continue;
        for (std::size_t i = 0; i < width; ++i) z[j] += columns.value[i][j] * multiplier[i];
    }
}

} // namespace vx
