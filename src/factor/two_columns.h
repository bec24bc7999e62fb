#pragma once

#include "dense/ldl.h"

// Supernodes of two columns in L·D·Lᵀ. Optimisers' matrices consist of little else, since each equation without a pivot of its own stands beside
// one that lends it, and calls for blocks take longer than the arithmetic of a few rows. Everybody computes them here, so that they have the same
// bits wherever they are computed.

namespace vx {

/// So few rows that vectors would not pay.
constexpr int most_rows_of_two = 32;

/// Turns the rows below a factored square into those of L.
template <class F> VECTORIZED void finish_two(ConstBlockOf<F> square, const int* pivot, BlockOf<F> below)
{
    using T = typename F::Value;
    T *const x = below.column(0), *const y = below.column(1);
    if (pivot[0] < 0) {
        const PairPivot<F> pair(square(0, 0), square(1, 0), square(1, 1));
        for (int i = 0; i < below.rows; ++i) pair.divide(x[i], y[i]);
        return;
    }
    const bool swapped = pivot[0] == 2;
    const T first = T(1) / square(0, 0), second = T(1) / square(1, 1), beside = F::mirror(square(1, 0));
    for (int i = 0; i < below.rows; ++i) {
        const T u = swapped ? y[i] : x[i], v = swapped ? x[i] : y[i];
        x[i] = u * first;
        y[i] = (v - u * beside) * second;
    }
}

/// Subtracts what two columns x and y of L do to the first `inside` of the columns in which they have rows. column(j) is the one of row j, and
/// there row i stands at place(i). One product after the other: where pivots were replaced they are huge, and refinement takes more steps if they
/// are added first. Not VECTORIZED, nor what calls it: that may join multiplications and additions, but not everywhere alike.
template <class F, class T, class Column, class Place>
INLINE void subtract_two(ConstBlockOf<F> square, bool pair, const T* x, const T* y, int inside, int rows, const Column& column, const Place& place)
{
    const T first = square(0, 0), second = square(1, 1), joint = pair ? square(1, 0) : T(0);
    for (int j = 0; j < inside; ++j) {
        const T f = F::mirror(x[j] * first + y[j] * joint), g = F::mirror(x[j] * F::mirror(joint) + y[j] * second);
        T* const target = column(j);
        for (int i = j; i < rows; ++i) target[place(i)] = target[place(i)] - x[i] * f - y[i] * g;
    }
}

} // namespace vx
