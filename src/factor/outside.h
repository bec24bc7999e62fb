#pragma once

#include <algorithm>

#include "base/buffer.h"
#include "dense/block.h"
#include "symbolic/analysis.h"

namespace vx {

/// How many rows of a supernode below its own columns are not above `row`.
inline int rows_from(const Analysis& a, int row, int s)
{
    const auto rows = a.rows(s);
    return int(rows.end() - std::lower_bound(rows.begin() + a.width(s), rows.end(), row));
}

/// What some supernodes, one behind the other, have in the rows from `row` on. The rest of them is in a file.
template <class T> struct OutsideRows {
    OutsideRows(const Analysis& a, int row, Range supernodes) : supernodes(supernodes), start{0}
    {
        for (int s = supernodes.first; s <= supernodes.last; ++s) start.push_back(start.back() + std::int64_t(rows_from(a, row, s)) * a.width(s));
        memory = Buffer<T>(start.back() + spare);
        std::fill_n(memory.data(), spare, T(0));
    }

    int count(const Analysis& a, int s) const { return int((start[s - supernodes.first + 1] - start[s - supernodes.first]) / a.width(s)); }
    T* values() { return memory.data() + spare; }

    /// Products may read the rows above those that they are about, so the block begins with some that mean nothing.
    Block<T> rows_below(const Analysis& a, int s)
    {
        const int rows = count(a, s), above = std::min(a.below(s) - rows, spare);
        return {values() + start[s - supernodes.first] - above, rows + above, a.width(s), rows};
    }

    static constexpr int spare = 8;

    Range supernodes;
    std::vector<std::int64_t> start;        // of each supernode among the values
    Buffer<T> memory;
};

} // namespace vx
