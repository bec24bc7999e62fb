#pragma once

#include <algorithm>
#include <span>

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
    struct Sum { int row = -1; T value{}; };
    std::vector<Sum> sums(columns);
    std::vector<int> place(columns);    // the columns of this row
    for (int i = 0; i < rows; ++i) {
        int count = 0;
        row_of(i, [&](int j, T value) {
            Sum& sum = sums[j];
            if (sum.row == i) sum.value = combine(sum.value, value);
            else {
                sum = {i, value};
                place[count++] = j;
            }
        });
        const std::span<int> found(place.data(), std::size_t(count));
        if (!std::ranges::is_sorted(found)) std::ranges::sort(found);
        const std::size_t first = result.column.size();
        result.column.resize(first + count);
        result.value.resize(first + count);
        for (int k = 0; k < count; ++k) {
            result.column[first + k] = found[k];
            result.value[first + k] = sums[found[k]].value;
        }
        end_row(result);
    }
    return result;
}

template <class T, class Row> Sparse<T> summed(int rows, int columns, bool triangle, Row&& row_of, std::size_t room = 0)
{
    return combined_rows<T>(rows, columns, triangle, row_of, [](T sum, T value) { return sum + value; }, room);
}

} // namespace vx
