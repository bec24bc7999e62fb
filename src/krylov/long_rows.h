#pragma once

#include <algorithm>
#include <cmath>
#include <span>

#include "sparse/rows.h"

namespace vx {

// Integral constraints and the like fill whole rows. What looks at the rows of all neighbours would meet such a row again and again, which
// takes quadratic time.

/// Rows with more entries are too long to be read for each of their neighbours.
inline int longest_plain_row(const Rows& rows) { return int(2 * std::sqrt(double(rows.entries()))); }

/// visit(entry, k) for the entries of a row that stand in columns[k]. The columns ascend; a long row is not read as a whole.
template <class Visit> void for_common_columns(const Rows& rows, int row, std::span<const int> columns, Visit&& visit)
{
    const int *const begin = rows.index + rows.first(row), *const end = rows.index + rows.end(row), *at = begin;
    for (std::size_t k = 0; k < columns.size() && at != end; ++k) {
        const int column = columns[k];
        std::ptrdiff_t step = 1;
        while (step < end - at && at[step] <= column) step *= 2;        // the next column is near
        at = std::lower_bound(at + step / 2, at + std::min(step, end - at), column);
        if (at != end && *at == column) visit(int(at - rows.index), int(k));
    }
}

} // namespace vx
