#pragma once

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/field.h"
#include "base/vectorized.h"
#include "dense/interchange.h"
#include "dense/tiny_pivot.h"
#include "dense/triangular.h"

// Symmetric and Hermitian diagonal blocks: L·D·Lᵀ or L·D·Lᴴ in the lower triangle, the strict upper one is neither read nor
// written. L has a unit diagonal; D stands on the diagonal, the entry that joins the two equations of a 2×2 pivot below it.
//
// Two rules choose the pivots. Bunch–Kaufman takes 1×1 and 2×2 pivots and leaves the finished columns of L alone when rows change
// places later; the other rule takes the largest diagonal entry, the last of equals, and interchanges whole rows.

namespace vx {

enum class PivotRule { bunch_kaufman, diagonal };

template <class F> using BlockOf = Block<typename F::Value>;
template <class F> using ConstBlockOf = Block<const typename F::Value>;

/// The inverse of a 2×2 pivot [first, joint'; joint, second].
template <class F> struct PairPivot {
    using T = typename F::Value;

    PairPivot(T first, T joint, T second)
        : first(F::diagonal(first) / F::mirror(joint)), second(F::diagonal(second) / joint)
    {
        const T determinant = this->first * this->second - T(1);        // of the pivot divided by its joint entry
        scale_first = T(1) / (F::mirror(joint) * determinant);
        scale_second = T(1) / (joint * determinant);
    }

    /// (x, y) := (x, y) · D⁻¹
    void divide(T& x, T& y) const
    {
        const T old = x;
        x = (second * x - y) * scale_first;
        y = (first * y - old) * scale_second;
    }

    T first, second, scale_first, scale_second;
};

/// Interchanges equations k and p > k of what is still to be factorized, and their rows in the columns from `row_part` on.
template <class F, class T> INLINE void interchange_equations(Block<T> a, int row_part, int k, int p)
{
    for (int j = row_part; j < k; ++j) std::swap(a(k, j), a(p, j));
    for (int j = k + 1; j < p; ++j) {
        const T t = F::mirror(a(j, k));
        a(j, k) = F::mirror(a(p, j));
        a(p, j) = t;
    }
    a(p, k) = F::mirror(a(p, k));
    std::swap(a(k, k), a(p, p));
    std::swap_ranges(a.column(k) + p + 1, a.column(k) + a.rows, a.column(p) + p + 1);
}

/// Subtracts what a 1×1 pivot contributes to the rest of the block and turns column k into one of L.
template <class F, class T> INLINE void eliminate_one(Block<T> a, int k)
{
    const T inverse = T(1) / a(k, k);
    T* x = a.column(k);
    for (int j = k + 1; j < a.cols; ++j) {
        const T f = F::mirror(x[j] * inverse);
        T* target = a.column(j);
        for (int i = j; i < a.rows; ++i) target[i] -= x[i] * f;
        x[j] *= inverse;
    }
}

/// Eliminates the 2×2 pivot in columns k and k+1.
template <class F, class T> INLINE void eliminate_pair(Block<T> a, int k)
{
    const PairPivot<F> pivot(a(k, k), a(k + 1, k), a(k + 1, k + 1));
    T* x = a.column(k);
    T* y = a.column(k + 1);
    for (int j = k + 2; j < a.cols; ++j) {
        T u = x[j], v = y[j];
        pivot.divide(u, v);
        const T f = F::mirror(u), g = F::mirror(v);
        T* target = a.column(j);
        for (int i = j; i < a.rows; ++i) target[i] = target[i] - x[i] * f - y[i] * g;
        x[j] = u;
        y[j] = v;
    }
}

template <class F, class T> VECTORIZED void eliminate_wide(Block<T> a, int k, bool pair)
{
    if (pair) eliminate_pair<F>(a, k);
    else eliminate_one<F>(a, k);
}

/// Wide vectors do not pay for the few entries of a small block.
template <class F, class T> INLINE void eliminate(Block<T> a, int k, bool pair)
{
    const int rest = a.cols - k - (pair ? 2 : 1);
    if (rest > 6) eliminate_wide<F>(a, k, pair);
    else if (rest > 0 && pair) eliminate_pair<F>(a, k);
    else if (rest > 0) eliminate_one<F>(a, k);
}

template <class Real> struct Largest { int row; Real size; };

/// The first largest entry of row and column r in the part of the lower triangle that starts at k, without the diagonal.
template <class F, class T> INLINE Largest<typename F::Real> largest_beside(Block<T> a, int k, int r)
{
    Largest<typename F::Real> best{r, 0};
    const auto see = [&](int i, T x) { if (F::magnitude(x) > best.size) best = {i, F::magnitude(x)}; };
    for (int j = k; j < r; ++j) see(j, a(r, j));
    for (int i = r + 1; i < a.rows; ++i) see(i, a(i, r));
    return best;
}

/// Where the next pivot comes from: equation k, or with `pair` equations k and k+1, after k (k+1) and `from` changed places.
struct PivotChoice { int from; bool pair; };

template <class F, class T> INLINE PivotChoice bunch_kaufman_pivot(Block<T> a, int k, TinyPivot<typename F::Real> tiny, int& replaced)
{
    using Real = typename F::Real;
    const Real alpha = Real(0.6403882032022076);        // (1 + √17) / 8
    Real diagonal = F::diagonal_magnitude(a(k, k));
    auto [r, column] = largest_beside<F>(a, k, k);
    bool lifted = false;
    if (diagonal <= tiny.threshold && column <= tiny.threshold) {
        ++replaced;
        lifted = F::hermitian && column > diagonal && tiny.size == tiny.threshold;      // else solves make up for it, where it is a diagonal entry
        if (!lifted) {
            // The sign of a Hermitian zero does not count.
            const bool zero = F::hermitian && diagonal == 0;
            a(k, k) = tiny.replacement(zero ? T(0) : a(k, k), k, k);
            return {k, false};
        }
        a(r, k) *= tiny.size / column;
        diagonal = 0;
        column = tiny.size;
    }
    if (!(diagonal < alpha * column)) return {k, false};
    const Real row = largest_beside<F>(a, k, r).size;
    if (diagonal > 0 && diagonal >= alpha * column * (column / row)) return {k, false};
    const bool pair = F::diagonal_magnitude(a(r, r)) < alpha * row;
    if (lifted && pair) a(k, k) = 0;        // it could cancel the joint entry, which is no larger now
    return {r, pair};
}

/// The largest diagonal entry, the last of equals.
template <class F, class T> INLINE PivotChoice diagonal_pivot(Block<T> a, int k, TinyPivot<typename F::Real> tiny, int& replaced)
{
    typename F::Real size = 0;
    int from = k;
    for (int i = k; i < a.cols; ++i)
        if (const auto s = std::abs(F::diagonal(a(i, i))); s >= size) size = s, from = i;
    if (std::abs(F::diagonal(a(from, from))) <= tiny.threshold) {
        ++replaced;
        a(from, from) = tiny.replacement(a(from, from), from, k);
    }
    return {from, false};
}

/// A pivot that stands alone, as factorize_ldl() would treat it. Returns whether it was replaced.
template <class F> INLINE bool finish_single_pivot(PivotRule rule, typename F::Value& pivot, TinyPivot<typename F::Real> tiny)
{
    int replaced = 0;
    const BlockOf<F> block(&pivot, 1, 1, 1);
    if (rule == PivotRule::bunch_kaufman) bunch_kaufman_pivot<F>(block, 0, tiny, replaced);
    else diagonal_pivot<F>(block, 0, tiny, replaced);
    pivot = F::diagonal(pivot);
    return replaced;
}

/// Factorizes a square block and records the interchanges. Returns how many pivots were replaced; it cannot fail, but what is not
/// a number stays.
template <class F> INLINE int factorize_ldl(PivotRule rule, BlockOf<F> a, int* pivot, TinyPivot<typename F::Real> tiny)
{
    int replaced = 0;
    for (int k = 0; k < a.cols; ) {
        const bool pairs = rule == PivotRule::bunch_kaufman;
        const PivotChoice choice = pairs ? bunch_kaufman_pivot<F>(a, k, tiny, replaced) : diagonal_pivot<F>(a, k, tiny, replaced);
        const int moved = choice.pair ? k + 1 : k;
        if (choice.from != moved) {
            interchange_equations<F>(a, pairs ? k : 0, moved, choice.from);
            if (tiny.negative) std::swap(tiny.negative[moved], tiny.negative[choice.from]);
        }
        a(k, k) = F::diagonal(a(k, k));
        if (choice.pair) {
            a(k + 1, k + 1) = F::diagonal(a(k + 1, k + 1));
            pivot[k] = pivot[k + 1] = -(choice.from + 1);
        } else {
            pivot[k] = choice.from + 1;
        }
        eliminate<F>(a, k, choice.pair);
        k += choice.pair ? 2 : 1;
    }
    return replaced;
}

/// Calls one(k) for each 1×1 pivot and pair(k) for each 2×2 pivot of D.
template <class One, class Pair> INLINE void for_each_pivot(const int* pivot, int n, One&& one, Pair&& pair)
{
    for (int k = 0; k < n; ++k) {
        if (pivot[k] < 0) pair(k++);
        else one(k);
    }
}

/// rows := rows · D⁻¹
template <class F>
VECTORIZED void divide_by_diagonal(ConstBlockOf<F> d, const int* pivot, BlockOf<F> rows)
{
    using T = typename F::Value;
    for_each_pivot(pivot, rows.cols,
        [&](int k) {
            const T inverse = T(1) / d(k, k);
            for (int i = 0; i < rows.rows; ++i) rows(i, k) *= inverse;
        },
        [&](int k) {
            const PairPivot<F> pair(d(k, k), d(k + 1, k), d(k + 1, k + 1));
            for (int i = 0; i < rows.rows; ++i) pair.divide(rows(i, k), rows(i, k + 1));
        });
}

/// result := rows · D
template <class F>
VECTORIZED void multiply_by_diagonal(ConstBlockOf<F> d, const int* pivot, ConstBlockOf<F> rows, BlockOf<F> result)
{
    using T = typename F::Value;
    for_each_pivot(pivot, rows.cols,
        [&](int k) {
            for (int i = 0; i < rows.rows; ++i) result(i, k) = rows(i, k) * d(k, k);
        },
        [&](int k) {
            const T e = d(k + 1, k);
            for (int i = 0; i < rows.rows; ++i) {
                const T x = rows(i, k), y = rows(i, k + 1);
                result(i, k) = x * d(k, k) + y * e;
                result(i, k + 1) = x * F::mirror(e) + y * d(k + 1, k + 1);
            }
        });
}

/// L of a Bunch–Kaufman factorization as if all interchanges had been applied to all columns; the diagonal is not set.
template <class F, class T> Block<const T> triangular_factor(Block<const T> factored, const int* pivot, T* work)
{
    const int n = factored.cols;
    const Block<T> l(work, n, n, n);
    for (int j = 0; j < n; ++j) std::copy(factored.column(j) + j, factored.column(j) + n, l.column(j) + j);
    replay_pairs(pivot, n, [&](int k, int p) {
        for (int j = 0; j < (pivot[k] < 0 ? k - 1 : k); ++j) std::swap(l(k, j), l(p, j));
    });
    for_each_pivot(pivot, n, [](int) {}, [&](int k) { l(k + 1, k) = 0; });
    return l;
}

/// Turns the rows below a factored block into those of L. work holds as many values as the factored block has entries.
template <class F>
void finish_ldl_rows(PivotRule rule, ConstBlockOf<F> factored, const int* pivot, BlockOf<F> rows, typename F::Value* work)
{
    if (rows.empty()) return;
    if (rows.cols == 1) return divide_by_diagonal<F>(factored, pivot, rows);
    const bool pairs = rule == PivotRule::bunch_kaufman;
    const ConstBlockOf<F> l = pairs ? triangular_factor<F>(factored, pivot, work) : factored;
    for (int row = 0; row < rows.rows; row += 256) {        // stay in the cache between the steps
        const auto some = rows.part(row, 0, std::min(256, rows.rows - row), rows.cols);
        const auto swap = [&](int j, int k) { swap_columns(some, j, k); };
        if (pairs) replay_pairs(pivot, rows.cols, swap);
        else replay(pivot, rows.cols, swap);
        solve_rows('L', F::transpose, 'U', l, some);
        divide_by_diagonal<F>(factored, pivot, some);
    }
}

} // namespace vx
