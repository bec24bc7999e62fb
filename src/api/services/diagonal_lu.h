#pragma once

#include "dense/ldl.h"

namespace vx {

/// a loses column · row, in both triangles.
template <class T> VECTORIZED void subtract_outer_product(Block<T> a, const T* column, const T* row, int row_step)
{
    for (int j = 0; j < a.cols; ++j) {
        const T f = row[std::ptrdiff_t(j) * row_step];
        T* target = a.column(j);
        for (int i = 0; i < a.rows; ++i) target[i] -= column[i] * f;
    }
}

/// P·A·Pᵀ = L·U for a block with both triangles and at least as many rows as columns, the largest diagonal entry first, the
/// last of equals. Returns how many pivots were replaced. Of a symmetric block the lower triangle is what factorize_ldl() makes
/// of it.
template <class T> int diagonal_lu(Block<T> a, int* pivot, TinyPivot<Real<T>> tiny)
{
    int replaced = 0;
    const int steps = std::min(a.rows, a.cols);
    for (int k = 0; k < steps; ++k) {
        const int p = diagonal_pivot<Field<T>>(a.part(0, 0, steps, steps), k, tiny, replaced).from;
        pivot[k] = p + 1;
        if (p != k) {
            swap(a.cols, &a(k, 0), a.stride, &a(p, 0), a.stride);
            swap_columns(a, k, p);
        }
        const T inverse = T(1) / a(k, k);
        for (int i = k + 1; i < a.rows; ++i) a(i, k) *= inverse;
        if (k + 1 < steps)
            subtract_outer_product(a.part(k + 1, k + 1, a.rows - k - 1, a.cols - k - 1), &a(k + 1, k), &a(k, k + 1), a.stride);
    }
    return replaced;
}

/// LU in panels, each of which takes its pivots from its own diagonal.
template <class T> int diagonal_lu_by_panels(Block<T> a, int width, int* pivot, TinyPivot<Real<T>> tiny)
{
    int replaced = 0;
    const int steps = std::min(a.rows, a.cols);
    for (int j = 0; j < steps; j += width) {
        const int count = std::min(width, steps - j), below = a.rows - j - count, right = a.cols - j - count;
        replaced += diagonal_lu(a.part(j, j, a.rows - j, count), pivot + j, tiny);
        replay(pivot + j, count, [&](int k, int p) {
            swap(j, &a(j + k, 0), a.stride, &a(j + p, 0), a.stride);
            swap(j, a.column(j + k), 1, a.column(j + p), 1);
            if (right > 0) swap(right, &a(j + k, j + count), a.stride, &a(j + p, j + count), a.stride);
        });
        for (int k = j; k < j + count; ++k) pivot[k] += j;
        if (right == 0) continue;
        const Block<T> beside = a.part(j, j + count, count, right);
        trsm<T>('L', 'L', 'N', 'U', a.part(j, j, count, count), beside);
        if (below > 0)
            gemm<T>('N', 'N', -1, a.part(j + count, j, below, count), beside, 1, a.part(j + count, j + count, below, right));
    }
    return replaced;
}

} // namespace vx
