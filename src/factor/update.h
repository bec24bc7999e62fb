#pragma once

#include <algorithm>
#include <span>

#include "base/buffer.h"
#include "dense/blas.h"

namespace vx {

/// Where the rows of a source stand in the supernode that it updates.
struct Places {
    const int* place;
    int count;

    bool adjoin() const { return place[count - 1] - place[0] == count - 1; }
    Places from(int i) const { return {place + i, count - i}; }
    Places first(int n) const { return {place, n}; }
};

/// target(rows[i], columns[j]) -= left(i, ·) · op(right(j, ·))
template <class F>
void subtract_product(Block<const typename F::Value> left, Block<const typename F::Value> right, Places rows, Places columns,
                      Block<typename F::Value> target, Scratch& scratch)
{
    using T = typename F::Value;
    if (left.empty()) return;
    if (rows.adjoin() && columns.adjoin()) {
        gemm('N', F::transpose, -1, left, right, 1, target.part(rows.place[0], columns.place[0], rows.count, columns.count));
        return;
    }
    constexpr int strip = 256;                  // rows whose product stays in the cache until it is added
    for (int first = 0; first < rows.count; first += strip) {
        const int count = std::min(strip, rows.count - first);
        const Block<T> product(scratch.get<T>(std::size_t(strip) * columns.count), count, columns.count, strip);
        gemm('N', F::transpose, 1, left.part(first, 0, count, left.cols), right, 0, product);
        for (int j = 0; j < columns.count; ++j) {
            T* const to = target.column(columns.place[j]);
            const T* const from = product.column(j);
            const int* const place = rows.place + first;
            for (int i = 0; i < count; ++i) to[place[i]] -= from[i];
        }
    }
}

} // namespace vx
