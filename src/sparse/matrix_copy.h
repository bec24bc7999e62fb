#pragma once

#include <algorithm>

#include "base/buffer.h"
#include "base/threads.h"
#include "sparse/values.h"

namespace vx {

/// For later calls, to which callers need not hand over the matrix again.
class MatrixCopy {
public:
    MatrixCopy(const Matrix& matrix, int threads)
        : start_(matrix.rows.n + std::size_t(1)), column_(matrix.rows.entries()), values_(column_.size() * parts(matrix.type)),
          matrix_{matrix.type, {matrix.rows.n, start_.data(), column_.data(), matrix.rows.base}, values_.data()}
    {
        constexpr double in_a_millisecond = 5e5;        // into new memory
        const int team = worthwhile_threads(team_size(threads), column_.size() / in_a_millisecond);
        const auto copy = [team](std::size_t size, const auto* from, auto* to) {
            for_each_on_team(team, size, [=](std::size_t i) { to[i] = from[i]; });
        };
        std::copy_n(matrix.rows.start, start_.size(), start_.data());
        copy(column_.size(), matrix.rows.index, column_.data());
        copy(values_.size(), matrix.values, values_.data());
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
