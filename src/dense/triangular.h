#pragma once

#include <algorithm>

#include "dense/blas.h"

namespace vx {

/// b := b · op(t)⁻¹ for an op(t) that is upper triangular: uplo 'U' with op 'N', or uplo 'L' with op 'T' or 'C'. Most of the work
/// is done by matrix products, which run twice as fast as triangular solves.
template <class T> void solve_rows(char uplo, char op, char unit, std::type_identity_t<Block<const T>> t, Block<T> b)
{
    constexpr int width = 32;
    for (int j = 0; j < b.cols; j += width) {
        const int count = std::min(width, b.cols - j);
        const Block<T> now = b.part(0, j, b.rows, count);
        if (j > 0) gemm<T>('N', op, -1, b.part(0, 0, b.rows, j), uplo == 'U' ? t.part(0, j, j, count) : t.part(j, 0, count, j), 1, now);
        trsm<T>('R', uplo, op, unit, t.part(j, j, count, count), now);
    }
}

} // namespace vx
