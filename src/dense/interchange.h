#pragma once

#include <algorithm>
#include <cstdlib>

#include "dense/block.h"

namespace vx {

/// Interchanges are recorded from 1, relative to the block. A record either counts for whole rows: row k changes places with row
/// |pivot[k]|; or it is that of a Bunch–Kaufman factorization, where a pair of equal negative words stands for one interchange
/// of the pair's second row.

/// Calls swap(k, p) for each interchange of whole rows, first to last. The last word never moves anything.
template <class Swap> void replay(const int* pivot, int n, Swap&& swap)
{
    for (int k = 0; k < n - 1; ++k)
        if (const int p = std::abs(pivot[k]) - 1; p != k) swap(k, p);
}

/// Takes replay() back: the interchanges from last to first.
template <class Swap> void undo(const int* pivot, int n, Swap&& swap)
{
    for (int k = n - 2; k >= 0; --k)
        if (const int p = std::abs(pivot[k]) - 1; p != k) swap(k, p);
}

/// Calls swap(k, p) for each interchange of a Bunch–Kaufman record, first to last.
template <class Swap> void replay_pairs(const int* pivot, int n, Swap&& swap)
{
    for (int k = 0; k < n; ++k) {
        if (pivot[k] < 0) ++k;
        if (const int p = std::abs(pivot[k]) - 1; p != k) swap(k, p);
    }
}

/// Takes replay_pairs() back: the interchanges from last to first.
template <class Swap> void undo_pairs(const int* pivot, int n, Swap&& swap)
{
    for (int k = n - 1; k >= 0; --k) {
        if (const int p = std::abs(pivot[k]) - 1; p != k) swap(k, p);
        if (pivot[k] < 0) --k;
    }
}

template <class T> void swap_columns(Block<T> b, int j, int k)
{
    std::swap_ranges(b.column(j), b.column(j) + b.rows, b.column(k));
}

/// Moves the columns of b as the rows of the factored block were moved, or back.
template <class T> void interchange_columns(Block<T> b, const int* pivot)
{
    replay(pivot, b.cols, [&](int j, int k) { swap_columns(b, j, k); });
}
template <class T> void restore_columns(Block<T> b, const int* pivot)
{
    undo(pivot, b.cols, [&](int j, int k) { swap_columns(b, j, k); });
}

} // namespace vx
