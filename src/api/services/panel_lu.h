#pragma once

#include "dense/interchange.h"
#include "dense/tiny_pivot.h"

namespace vx {

/// Factorizes the square on top of `lower` and finishes the rows below it and the transposed rows of U beside it, `upper`, in
/// one pass from left to right. Pivots are chosen by the values that entries have before they receive updates, so complete_lu()
/// is the safer choice. Returns how many pivots were replaced.
template <class T> int panel_lu(Block<T> lower, Block<T> upper, int* row_pivot, int* column_pivot, TinyPivot<Real<T>> tiny)
{
    const int n = lower.cols;
    int replaced = 0;
    for (int k = 0; k < n; ++k) {
        Real<T> size = 0;
        int row = k, column = k;
        for (int i = k; i < n; ++i)
            for (int j = k; j < n; ++j)
                if (std::abs(lower(i, j)) >= size) size = std::abs(lower(i, j)), row = i, column = j;
        row_pivot[k] = row + 1;
        column_pivot[k] = column + 1;
        if (row != k) {
            for (int j = 0; j < n; ++j) std::swap(lower(k, j), lower(row, j));
            swap_columns(upper, k, row);
        }
        if (column != k) swap_columns(lower, k, column);

        for (int j = 0; j < k; ++j) {
            for (int c = k; c < n; ++c) lower(k, c) -= lower(k, j) * lower(j, c);
            for (int r = k + 1; r < lower.rows; ++r) lower(r, k) -= lower(r, j) * lower(j, k);
            for (int r = 0; r < upper.rows; ++r) upper(r, k) -= upper(r, j) * lower(k, j);
        }
        if (std::abs(lower(k, k)) <= tiny.threshold) {
            lower(k, k) = tiny.replacement(lower(k, k));
            ++replaced;
        }
        for (int r = k + 1; r < lower.rows; ++r) lower(r, k) /= lower(k, k);
    }
    return replaced;
}

} // namespace vx
