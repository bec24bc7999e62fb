#pragma once

#include <cstddef>
#include <type_traits>

namespace vx {

/// A dense piece of a factor, stored by columns in memory that somebody else owns.
template <class T> struct Block {
    T* data = nullptr;
    int rows = 0, cols = 0;
    int stride = 1;                 // from one column to the next; at least 1, also when there are no rows

    Block() = default;
    Block(T* data, int rows, int cols, int stride) : data(data), rows(rows), cols(cols), stride(stride > 0 ? stride : 1) {}
    template <class U> requires(!std::is_same_v<T, U>)
    Block(const Block<U>& b) : Block(b.data, b.rows, b.cols, b.stride) {}       // to const

    T& operator()(int i, int j) const { return data[i + std::ptrdiff_t(j) * stride]; }
    T* column(int j) const { return data + std::ptrdiff_t(j) * stride; }
    Block part(int row, int col, int rows, int cols) const { return {data + row + std::ptrdiff_t(col) * stride, rows, cols, stride}; }
    bool empty() const { return rows == 0 || cols == 0; }
};

} // namespace vx
