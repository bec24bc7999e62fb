#pragma once

#include <algorithm>
#include <vector>

#include "base/buffer.h"
#include "sparse/arrange.h"
#include "sparse/values.h"

// Copies of a matrix for other factors than its own.

namespace vx {

/// A matrix with both triangles, as a general one.
class General {
public:
    explicit General(const Matrix& matrix) : matrix_(matrix)
    {
        matrix_.type = as_general(matrix.type);
        if (!is_symmetric(matrix.type)) return;
        const int parts = vx::parts(matrix.type);
        both_ = expand_triangle(matrix.rows);
        values_ = Buffer<double>(both_.column.size() * parts);
        for (int i = 0; i < matrix.rows.n; ++i)
            for (int k = both_.start[i]; k < both_.start[i + 1]; ++k) {
                double* const value = &values_[std::size_t(k) * parts];
                std::copy_n(matrix.values + std::ptrdiff_t(both_.source[k]) * parts, parts, value);
                if (is_hermitian(matrix.type) && both_.column[k] < i) value[1] = -value[1];
            }
        matrix_.rows = both_;
        matrix_.values = values_.data();
    }
    operator const Matrix&() const { return matrix_; }

private:
    Matrix matrix_;
    Arranged both_;
    Buffer<double> values_;
};

/// The equations before the last `count`, whose own become x(i) = b(i).
class Leading {
public:
    Leading(const Matrix& matrix, int count) : matrix_(matrix)
    {
        const Rows& rows = matrix.rows;
        const int parts = vx::parts(matrix.type), end = rows.n - count;
        pattern_.n = rows.n;
        pattern_.index.reserve(rows.entries() + std::size_t(count));
        values_.reserve(pattern_.index.capacity() * parts);
        for (int i = 0; i < rows.n; ++i) {
            for (int k = rows.first(i); i < end && k < rows.end(i); ++k) {
                if (rows.column(k) >= end) continue;
                pattern_.index.push_back(rows.column(k));
                values_.insert(values_.end(), matrix.values + std::int64_t(k) * parts, matrix.values + (k + std::int64_t(1)) * parts);
            }
            if (i >= end) {
                pattern_.index.push_back(i);
                values_.push_back(1);
                if (parts == 2) values_.push_back(0);
            }
            pattern_.start.push_back(int(pattern_.index.size()));
        }
        matrix_.rows = pattern_;
        matrix_.values = values_.data();
    }
    operator const Matrix&() const { return matrix_; }

private:
    Matrix matrix_;
    Pattern pattern_;
    std::vector<double> values_;
};

} // namespace vx
