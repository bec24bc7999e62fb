#pragma once

#include <cmath>
#include <limits>

#include "base/vectorized.h"
#include "dense/interchange.h"
#include "dense/tiny_pivot.h"

namespace vx {

/// Factorizes a square block with complete pivoting: P·A·Q = L·U, L with a unit diagonal. Of equally large entries the one in the
/// last row is taken, there the one in the last column. Returns how many pivots were replaced; it cannot fail.
template <class T> int complete_lu(Block<T> a, int* row_pivot, int* column_pivot, TinyPivot<Real<T>> tiny)
{
    const int n = a.cols;
    int replaced = 0;
    for (int k = 0; k < n; ++k) {
        Real<T> size = 0;
        int row = k, column = k;
        for (int j = k; j < n; ++j)
            for (int i = k; i < n; ++i)
                if (const auto s = std::abs(a(i, j)); s > size || (s == size && i >= row)) size = s, row = i, column = j;
        if (row != k)
            for (int j = 0; j < n; ++j) std::swap(a(k, j), a(row, j));
        if (column != k) swap_columns(a, k, column);
        row_pivot[k] = row + 1;
        column_pivot[k] = column + 1;
        if (std::abs(a(k, k)) <= tiny.threshold) {
            a(k, k) = tiny.replacement(a(k, k));
            ++replaced;
        }
        for (int i = k + 1; i < n; ++i) a(i, k) /= a(k, k);
        for (int j = k + 1; j < n; ++j)
            for (int i = k + 1; i < n; ++i) a(i, j) -= a(i, k) * a(k, j);
    }
    return replaced;
}

} // namespace vx
