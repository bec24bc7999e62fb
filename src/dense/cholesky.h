#pragma once

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/buffer.h"
#include "base/field.h"
#include "base/vectorized.h"
#include "dense/triangular.h"

// L·Lᵀ or L·Lᴴ of small blocks. LAPACK takes half as long again, and in a new process a tenth of a millisecond until it begins.

namespace vx {

/// Column by column, for a few of them; there may be more rows. L takes the place of the lower triangle and of what is below, the strict upper
/// triangle is neither read nor written. Returns false when a pivot is not positive.
template <class F, class T> VECTORIZED bool factorize_columns(Block<T> a)
{
    for (int k = 0; k < a.cols; ++k) {
        T* const x = a.column(k);
        const auto square = std::real(x[k]);
        if (!(square > 0)) return false;
        const auto pivot = std::sqrt(square), inverse = 1 / pivot;
        x[k] = pivot;
        for (int i = k + 1; i < a.rows; ++i) x[i] *= inverse;
        for (int j = k + 1; j < a.cols; ++j) {
            T* const target = a.column(j);
            const T f = F::mirror(x[j]);
            for (int i = j; i < a.rows; ++i) target[i] -= x[i] * f;
        }
    }
    return true;
}

/// Factorizes a square block of any size; what lies above the diagonal is lost. subtract: an Update of factor/update.h
template <class F, class T, class Subtract> bool factorize_cholesky(Block<T> a, Scratch& scratch, const Subtract& subtract)
{
    constexpr int width = 16;
    int* const places = scratch.get<int>(a.cols);
    std::iota(places, places + a.cols, 0);
    for (int k = 0; k < a.cols; k += width) {
        const int now = std::min(width, a.cols - k), next = k + now, rest = a.cols - next;
        const Block<T> square = a.part(k, k, now, now), below{a.column(k) + next, rest, now, a.stride};
        if (!factorize_columns<F>(square)) return false;
        solve_rows('L', F::transpose, 'N', square, below);
        if (rest > 0) subtract({below, 0, below, places, places, a.part(next, next, rest, rest), true});
    }
    return true;
}

} // namespace vx
