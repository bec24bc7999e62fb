#pragma once

#include <algorithm>

#include "sparse/entries.h"

namespace vx {

/// A matrix row by row, each from row_of(i, add) with add(column, value); what comes to the same place is combined in this order.
/// room: for how many entries there is room at first.
template <class T, class Row, class Combine>
Sparse<T> combined_rows(int rows, int columns, bool triangle, Row&& row_of, Combine&& combine, std::size_t room = 0)
{
    Sparse<T> result;
    result.columns = columns;
    result.triangle = triangle;
    result.start.reserve(std::size_t(rows) + 1);
    result.column.reserve(room);
    result.value.reserve(room);
    std::vector<int> place(columns, -1);
    std::vector<T> sums(columns);       // of this row
    for (int i = 0; i < rows; ++i) {
        const std::size_t first = result.column.size();
        row_of(i, [&](int j, T value) {
            if (place[j] == i) sums[j] = combine(sums[j], value);
            else {
                place[j] = i;
                sums[j] = value;
                result.column.push_back(j);
            }
        });
        std::sort(result.column.begin() + std::ptrdiff_t(first), result.column.end());
        for (std::size_t k = first; k < result.column.size(); ++k) result.value.push_back(sums[result.column[k]]);
        end_row(result);
    }
    return result;
}

template <class T, class Row> Sparse<T> summed(int rows, int columns, bool triangle, Row&& row_of, std::size_t room = 0)
{
    return combined_rows<T>(rows, columns, triangle, row_of, [](T sum, T value) { return sum + value; }, room);
}

} // namespace vx
