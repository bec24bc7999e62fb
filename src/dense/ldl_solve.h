#pragma once

#include "dense/ldl.h"

namespace vx {

/// Right-hand sides with any order in memory: those of one equation next to each other, or those of one vector.
template <class T> struct Panel {
    T* data;
    int columns;
    std::ptrdiff_t row_step, column_step;

    T& operator()(int row, int column) const { return data[row * row_step + column * column_step]; }
};

template <class T> void swap_rows(Panel<T> b, int j, int k)
{
    for (int c = 0; c < b.columns; ++c) std::swap(b(j, c), b(k, c));
}

/// Row i of b loses x[i] times row `from`, for the rows first .. end-1.
template <class T> VECTORIZED void subtract_multiples(const T* x, int first, int end, int from, Panel<T> b)
{
    if (b.column_step == 1) {
        const T* source = &b(from, 0);
        for (int i = first; i < end; ++i) {
            T* target = &b(i, 0);
            for (int c = 0; c < b.columns; ++c) target[c] -= x[i] * source[c];
        }
    } else {
        for (int c = 0; c < b.columns; ++c) {
            const T f = b(from, c);
            for (int i = first; i < end; ++i) b(i, c) -= x[i] * f;
        }
    }
}

/// Row `to` of b loses the rows first .. end-1, each times the mirrored x[i].
template <class F, class T> VECTORIZED void subtract_products(const T* x, int first, int end, int to, Panel<T> b)
{
    if (b.column_step == 1) {
        T* target = &b(to, 0);
        for (int i = first; i < end; ++i) {
            const T* source = &b(i, 0);
            const T f = F::mirror(x[i]);
            for (int c = 0; c < b.columns; ++c) target[c] -= f * source[c];
        }
    } else {
        for (int c = 0; c < b.columns; ++c) {
            T sum = 0;
            for (int i = first; i < end; ++i) sum += F::mirror(x[i]) * b(i, c);
            b(to, c) -= sum;
        }
    }
}

/// b := L⁻¹ · b, interchanges included. The three pieces in this order solve a system with the factored block.
template <class F>
void solve_ldl_head(PivotRule rule, ConstBlockOf<F> factored, const int* pivot, Panel<typename F::Value> b)
{
    const int n = factored.cols;
    const auto swap = [&](int k, int p) { swap_rows(b, k, p); };
    if (rule == PivotRule::diagonal) replay(pivot, n, swap);
    for (int k = 0; k < n; ++k) {
        const int last = k + (pivot[k] < 0);
        if (const int p = std::abs(pivot[k]) - 1; rule == PivotRule::bunch_kaufman && p != last) swap(last, p);
        for (int j = k; j <= last; ++j) subtract_multiples(factored.column(j), last + 1, n, j, b);
        k = last;
    }
}

/// b := D⁻¹ · b
template <class F> void solve_ldl_diagonal(ConstBlockOf<F> factored, const int* pivot, Panel<typename F::Value> b)
{
    for_each_pivot(pivot, factored.cols,
        [&](int k) {
            const auto inverse = typename F::Value(1) / F::diagonal(factored(k, k));
            for (int c = 0; c < b.columns; ++c) b(k, c) *= inverse;
        },
        [&](int k) {
            // D⁻¹ · b is the transpose of bᵀ · D⁻ᵀ.
            const PairPivot<F> pair(factored(k, k), F::mirror(factored(k + 1, k)), factored(k + 1, k + 1));
            for (int c = 0; c < b.columns; ++c) pair.divide(b(k, c), b(k + 1, c));
        });
}

/// b := L⁻ᵀ · b or L⁻ᴴ · b, interchanges included.
template <class F>
void solve_ldl_tail(PivotRule rule, ConstBlockOf<F> factored, const int* pivot, Panel<typename F::Value> b)
{
    const int n = factored.cols;
    const auto swap = [&](int k, int p) { swap_rows(b, k, p); };
    for (int k = n - 1; k >= 0; --k) {
        const int first = k - (pivot[k] < 0);
        for (int j = first; j <= k; ++j) subtract_products<F>(factored.column(j), k + 1, n, j, b);
        if (const int p = std::abs(pivot[k]) - 1; rule == PivotRule::bunch_kaufman && p != k) swap(k, p);
        k = first;
    }
    if (rule == PivotRule::diagonal) undo(pivot, n, swap);
}

} // namespace vx
