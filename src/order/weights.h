#pragma once

#include <cstdint>
#include <vector>

#include "base/buffer.h"
#include "sparse/rows.h"

namespace vx {

// What matchings and equilibrations see of a matrix.

/// Weights of the entries of a matrix, row by row.
struct Weights {
    int columns = 0;
    std::vector<std::int64_t> start{0};
    Buffer<int> column;
    Buffer<double> weight;
    bool symmetric = false;

    int rows() const { return int(start.size()) - 1; }
};

/// The logarithms of the moduli in the leading block, of symmetric types in both triangles. Zeros and what is no finite number
/// have no entry.
Weights log_magnitudes(const Matrix& matrix, int leading, int threads);

/// The logarithms of what is stored of a matrix that need not be square.
Weights log_stored(const Matrix& matrix, int columns);

/// Weights as they are given.
Weights weights_from(const Rows& rows, int columns, const double* values);

} // namespace vx
