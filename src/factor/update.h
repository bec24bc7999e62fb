#pragma once

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/field.h"
#include "base/vectorized.h"
#include "dense/block.h"

// The product of two panels, subtracted from scattered rows and columns: nearly all the work of a factorization.
//
// No BLAS: its products would have to be added in a second pass, and it copies its operands first, which narrow panels do not repay.
// Here a tile of the product stays in registers from the first term to the last, then it is subtracted where it belongs. Each entry
// is the same chain of operations whatever the tile, so the results do not depend on how the panels are cut.

namespace vx {

/// target(rows[i], columns[j]) -= left(first + i, ·) · right(j, ·)ᵀ; Hermitian: · right(j, ·)ᴴ
template <class T> struct Update {
    Block<const T> left;
    int first;                  // rows of left above this one are not part of it, but may be read
    Block<const T> right;
    const int* rows;
    const int* columns;
    Block<T> target;
    bool symmetric;             // rows and columns begin alike, and nobody needs what lies above the diagonal
    int begin = first, end = left.rows;     // what to subtract now: these rows of left
};

/// Vectors of so many bytes; tiles are three of them high and `width` real columns wide, which fills the registers.
template <class F, int Bytes, int width> class Tiles {
    using T = typename F::Value;
    using R = typename F::Real;
    typedef R Vector __attribute__((vector_size(Bytes)));
    typedef R Anywhere __attribute__((vector_size(Bytes), aligned(alignof(R)), may_alias));

    static constexpr int parts = sizeof(T) / sizeof(R);     // a complex column of the right panel is two real ones
    static constexpr int lanes = Bytes / sizeof(T);         // rows in a vector

public:
    INLINE static void subtract(const Update<T>& u)
    {
        if (u.left.rows < lanes) return subtract_entries(u);
        const int end = u.end;
        int row = u.begin;
        for (; row + 3 * lanes <= end; row += 3 * lanes) strip<3>(u, row, 0, lanes);
        for (; row + lanes <= end; row += lanes) strip<1>(u, row, 0, lanes);
        if (const int last = std::max(end - lanes, 0); row < end) strip<1>(u, last, row - last, end - last);
    }

private:
    /// Brings the same columns of the next strip near: processors foresee the next entries of a column, not jumps to other columns.
    INLINE static void fetch(const Block<const T>& left, int row, int first, int end)
    {
        if (row + 3 * lanes > left.rows) return;
        for (int k = first; k < end; ++k)
            for (int v = 1; v <= 3; ++v) __builtin_prefetch(&left(row + v * lanes - 1, k), 0, 2);
    }

    /// Too few rows for a vector.
    INLINE static void subtract_entries(const Update<T>& u)
    {
        for (int j = 0; j < u.right.rows; ++j) {
            T* const target = u.target.column(u.columns[j]);
            for (int k = 0; k < u.right.cols; ++k) {
                const T f = F::mirror(u.right(j, k));
                const T* const x = u.left.column(k) + u.first;
                for (int i = std::max(u.symmetric ? j : 0, u.begin - u.first); i < u.end - u.first; ++i) target[u.rows[i]] -= x[i] * f;
            }
        }
    }

    /// A single vector counts only in the rows from `done` to `stop`.
    template <int Vectors> INLINE static void strip(const Update<T>& u, int row, int done, int stop)
    {
        const int* const place = u.rows + (row - u.first);
        bool adjoin[Vectors];
        for (int v = 0; v < Vectors; ++v) adjoin[v] = done == 0 && stop == lanes && place[(v + 1) * lanes - 1] - place[v * lanes] == lanes - 1;
        const int columns = u.symmetric ? std::min(u.right.rows, row - u.first + Vectors * lanes) : u.right.rows;
        tiles<Vectors, width>(u, row, done, stop, place, adjoin, 0, columns);
    }

    template <int Vectors, int Width>
    INLINE static void tiles(const Update<T>& u, int row, int done, int stop, const int* place, const bool* adjoin, int j, int columns)
    {
        for (; j + Width / parts <= columns; j += Width / parts) {
            // A little with each tile: so many requests at once would have to wait for each other.
            if (Vectors == 3) fetch(u.left, row + 3 * lanes, u.left.cols * j / columns, u.left.cols * (j + Width / parts) / columns);
            tile<Vectors, Width>(u, row, done, stop, place, adjoin, j);
        }
        if constexpr (Width > parts) tiles<Vectors, Width / 2>(u, row, done, stop, place, adjoin, j, columns);
    }

    template <int Vectors, int Width>
    INLINE static void tile(const Update<T>& u, int row, int done, int stop, const int* place, const bool* adjoin, int j)
    {
        Vector sum[Width][Vectors];
        #pragma GCC unroll 8
        for (int c = 0; c < Width; ++c)
            #pragma GCC unroll 3
            for (int v = 0; v < Vectors; ++v) sum[c][v] = Vector{};

        const R* x = reinterpret_cast<const R*>(&u.left(row, 0));
        const R* y = reinterpret_cast<const R*>(&u.right(j, 0));
        for (int k = 0; k < u.right.cols; ++k) {
            Vector now[Vectors];
            #pragma GCC unroll 3
            for (int v = 0; v < Vectors; ++v) now[v] = reinterpret_cast<const Anywhere*>(x)[v];
            #pragma GCC unroll 8
            for (int c = 0; c < Width; ++c)
                #pragma GCC unroll 3
                for (int v = 0; v < Vectors; ++v) sum[c][v] += now[v] * y[c];
            x += std::ptrdiff_t(u.left.stride) * parts;
            y += std::ptrdiff_t(u.right.stride) * parts;
        }

        #pragma GCC unroll 8
        for (int c = 0; c < Width; c += parts) {
            T* const target = u.target.column(u.columns[j + c / parts]);
            #pragma GCC unroll 3
            for (int v = 0; v < Vectors; ++v) {
                if constexpr (parts == 2) add_turned(sum[c][v], sum[c + 1][v], std::make_index_sequence<Bytes / sizeof(R)>());
                scatter(sum[c][v], target, place + v * lanes, adjoin[v], done, stop);
            }
        }
    }

    INLINE static void scatter(const Vector& sum, T* target, const int* place, bool adjoin, int done, int stop)
    {
        if (adjoin) {
            *reinterpret_cast<Anywhere*>(target + place[0]) -= sum;
            return;
        }
        T value[lanes];
        std::memcpy(static_cast<void*>(value), &sum, Bytes);
        for (int i = done; i < stop; ++i) target[place[i]] -= value[i];
    }

    /// x += i · y, mirrored: x -= i · y
    template <std::size_t... I> INLINE static void add_turned(Vector& x, const Vector& y, std::index_sequence<I...>)
    {
        x += __builtin_shufflevector(y, y, int(I ^ 1)...) * Vector{(I % 2 == F::hermitian ? R(-1) : R(1))...};
    }
};

#ifdef FOR_PROCESSOR
template <class F> FOR_PROCESSOR("x86-64-v4") void subtract_v4(const Update<typename F::Value>& u) { Tiles<F, 64, 8>::subtract(u); }
template <class F> FOR_PROCESSOR("x86-64-v3") void subtract_v3(const Update<typename F::Value>& u) { Tiles<F, 32, 4>::subtract(u); }
#endif
template <class F> void subtract_anywhere(const Update<typename F::Value>& u) { Tiles<F, 16, 4>::subtract(u); }

/// The function that applies updates fastest on this processor.
template <class F> auto fastest_subtraction()
{
#ifdef FOR_PROCESSOR
    if (__builtin_cpu_supports("x86-64-v4")) return subtract_v4<F>;
    if (__builtin_cpu_supports("x86-64-v3")) return subtract_v3<F>;
#endif
    return subtract_anywhere<F>;
}

} // namespace vx
