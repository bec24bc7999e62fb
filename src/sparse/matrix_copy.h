#pragma once

#include <algorithm>

#include "base/buffer.h"
#include "sparse/values.h"

namespace vx {

/// For later calls, to which callers need not hand over the matrix again.
class MatrixCopy {
public:
    explicit MatrixCopy(const Matrix& matrix)
        : start_(matrix.rows.n + std::size_t(1)), column_(matrix.rows.entries()), values_(column_.size() * parts(matrix.type)),
          matrix_{matrix.type, {matrix.rows.n, start_.data(), column_.data(), matrix.rows.base}, values_.data()}
    {
        std::copy_n(matrix.rows.start, start_.size(), start_.data());
        std::copy_n(matrix.rows.index, column_.size(), column_.data());
        std::copy_n(matrix.values, values_.size(), values_.data());
    }
    MatrixCopy(const MatrixCopy&) = delete;
    MatrixCopy& operator=(const MatrixCopy&) = delete;
    operator const Matrix&() const { return matrix_; }

private:
    Buffer<int> start_, column_;
    Buffer<double> values_;
    Matrix matrix_;
};

} // namespace vx
