#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "base/vectorized.h"
#include "dense/block.h"

namespace vx {

/// Where the largest entry stands. Of equals the one in the last row is taken, there the one in the last column; what is not a
/// number is never taken.
struct PivotPlace { int row = 0, column = 0; };

/// Subtracts column · row from a real block and finds the largest entry of what is left on the way. Branches on the size of entries would be
/// guessed wrongly all the time, which takes longer than the arithmetic of small blocks. lanes: rows in a vector; a must have as many.
template <class Real, int lanes> class PivotSearch {
public:
    static constexpr int longest_side = 1 << 15;        // rows and columns

    /// For the rows and columns of a from `first` on; the place counts from there, too. column: from row 0 on; null: nothing is subtracted.
    INLINE PivotPlace update(const Block<Real>& a, int first, const Real* column, const Real* row)
    {
        for (int v = 0; v < vectors; ++v) largest_[v] = Reals{} - 1;
        // Whole vectors end with the last row: then the same rows share one each time. Processors wait when they read what has just been written
        // in other pieces.
        const int count = a.rows - first;
        int start = a.rows - count / lanes * lanes;
        if (start > first) take<1, true>(a, first, std::max(start - lanes, 0), start, column, row);
        if (count / lanes % vectors == 1) take<1, false>(a, first, start, a.rows, column, row), start += lanes;
        for (; start < a.rows; start += vectors * lanes) take<vectors, false>(a, first, start, a.rows, column, row);
        return place();
    }

private:
    using Integer = std::conditional_t<sizeof(Real) == 4, std::int32_t, std::int64_t>;
    typedef Real Reals __attribute__((vector_size(lanes * sizeof(Real))));
    typedef Real Anywhere __attribute__((vector_size(lanes * sizeof(Real)), aligned(alignof(Real)), may_alias));
    typedef Integer Integers __attribute__((vector_size(lanes * sizeof(Real))));

    static constexpr int vectors = 2;                   // at once: each has to wait for its last comparison
    static constexpr Integer columns = 1 << 16;         // an entry is known by row · columns + column

    /// Some vectors of rows from `start` on. partial: only those from `first` to end - 1 count. Of equals the last one stays.
    template <int Count, bool partial>
    INLINE void take(const Block<Real>& a, int first, int start, int end, const Real* column, const Real* row)
    {
        Reals factor[Count], largest[Count];
        Integers found[Count], inside{};
        for (int lane = 0; lane < lanes; ++lane) inside[lane] = start + lane >= first && start + lane < end ? -1 : 0;
        #pragma GCC unroll 2
        for (int v = 0; v < Count; ++v) {
            factor[v] = column ? Reals(*reinterpret_cast<const Anywhere*>(column + start + v * lanes)) : Reals{};
            largest[v] = largest_[v];
            found[v] = found_[v];
        }
        Integers entry = Integers{} + (start - first) * columns;
        for (int j = first; j < a.cols; ++j, entry += 1) {
            const Real f = column ? row[std::ptrdiff_t(j) * a.stride] : Real(0);
            #pragma GCC unroll 2
            for (int v = 0; v < Count; ++v) {
                auto* const target = reinterpret_cast<Anywhere*>(&a(start + v * lanes, j));
                const Reals old = *target, rest = old - factor[v] * f, value = partial ? (inside ? rest : old) : rest;
                *target = value;
                Reals size = Reals(Integers(value) & std::numeric_limits<Integer>::max());
                if (partial) size = inside ? size : Reals{} - 1;
                largest[v] = size > largest[v] ? size : largest[v];
                found[v] = size == largest[v] ? entry : found[v];
            }
        }
        #pragma GCC unroll 2
        for (int v = 0; v < Count; ++v) largest_[v] = largest[v], found_[v] = found[v];
    }

    PivotPlace place() const
    {
        Real largest = -1;
        for (const Reals& sizes : largest_)
            for (int lane = 0; lane < lanes; ++lane) largest = std::max(largest, sizes[lane]);
        Integer entry = 0;
        for (int v = 0; v < vectors && largest >= 0; ++v)
            for (int lane = 0; lane < lanes; ++lane)
                if (largest_[v][lane] == largest) entry = std::max(entry, found_[v][lane] + (v * lanes + lane) * columns);
        return {int(entry / columns), int(entry % columns)};
    }

    Reals largest_[vectors];            // in rows that share a place in a vector
    Integers found_[vectors]{};         // the entry there, without that place
};

} // namespace vx
