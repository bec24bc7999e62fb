#pragma once

#include "dense/ldl.h"

// The steps of a solve with a factored block. b holds a right-hand side in each column.

namespace vx {

template <class T> void swap_rows(Block<T> b, int j, int k)
{
    for (int c = 0; c < b.cols; ++c) std::swap(b(j, c), b(k, c));
}

/// The rows first .. of b lose x times row `from`.
template <class T> VECTORIZED void subtract_multiples(const T* x, int first, int from, Block<T> b)
{
    for (int c = 0; c < b.cols; ++c) {
        T* column = b.column(c);
        for (int i = first; i < b.rows; ++i) column[i] -= x[i] * column[from];
    }
}

/// Row `to` of b loses the sum of the rows first .. , each times the mirrored x.
template <class F, class T> VECTORIZED void subtract_products(const T* x, int first, int to, Block<T> b)
{
    for (int c = 0; c < b.cols; ++c) {
        T* column = b.column(c);
        T sum = 0;
        for (int i = first; i < b.rows; ++i) sum += F::mirror(x[i]) * column[i];
        column[to] -= sum;
    }
}

/// b := L⁻¹ · b, interchanges included.
template <class F> void solve_ldl_head(PivotRule rule, ConstBlockOf<F> factored, const int* pivot, BlockOf<F> b)
{
    const int n = factored.cols;
    const auto swap = [&](int k, int p) { swap_rows(b, k, p); };
    if (rule == PivotRule::diagonal) replay(pivot, n, swap);
    for (int k = 0; k < n; ++k) {
        const int last = k + (pivot[k] < 0);
        if (const int p = std::abs(pivot[k]) - 1; rule == PivotRule::bunch_kaufman && p != last) swap(last, p);
        for (int j = k; j <= last; ++j) subtract_multiples(factored.column(j), last + 1, j, b);
        k = last;
    }
}

/// b := D⁻¹ · b
template <class F> void solve_ldl_diagonal(ConstBlockOf<F> factored, const int* pivot, BlockOf<F> b)
{
    for_each_pivot(pivot, factored.cols,
        [&](int k) {
            const auto inverse = typename F::Value(1) / F::diagonal(factored(k, k));
            for (int c = 0; c < b.cols; ++c) b(k, c) *= inverse;
        },
        [&](int k) {
            // D⁻¹ · b is the transpose of bᵀ · D⁻ᵀ.
            const PairPivot<F> pair(factored(k, k), F::mirror(factored(k + 1, k)), factored(k + 1, k + 1));
            for (int c = 0; c < b.cols; ++c) pair.divide(b(k, c), b(k + 1, c));
        });
}

/// b := L⁻ᵀ · b or L⁻ᴴ · b, interchanges included.
template <class F> void solve_ldl_tail(PivotRule rule, ConstBlockOf<F> factored, const int* pivot, BlockOf<F> b)
{
    const int n = factored.cols;
    const auto swap = [&](int k, int p) { swap_rows(b, k, p); };
    for (int k = n - 1; k >= 0; --k) {
        const int first = k - (pivot[k] < 0);
        for (int j = first; j <= k; ++j) subtract_products<F>(factored.column(j), k + 1, j, b);
        if (const int p = std::abs(pivot[k]) - 1; rule == PivotRule::bunch_kaufman && p != k) swap(k, p);
        k = first;
    }
    if (rule == PivotRule::diagonal) undo(pivot, n, swap);
}

} // namespace vx
