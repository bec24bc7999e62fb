#pragma once

#include <memory>
#include <span>
#include <vector>

#include "sparse/rows.h"

namespace vx {

/// Entry (i, j) of the caller's matrix counts as row[i] · a(i, j) · column[j]. Symmetric types: both vectors are the same.
struct Scaling {
    std::vector<double> row, column;

    /// The logarithm of the product of all these factors.
    double log_product() const;
};

/// Null for factors whose products with entries could overflow: they are worse than none. What rows have too much, columns may take over.
std::shared_ptr<const Scaling> scaling_by(Scaling factors);

/// Brings the largest entry of each row and column in the leading block closer to 1, by half of its exponent. Triangles count as the whole matrix. Returns
/// whether one was far from 1 before.
bool equalize(const Matrix& matrix, int leading, Scaling& scaling);

/// Where a matching makes 1 of some entries, their rows and columns can share that in many ways. Makes the others in both as small as each other, so that equations which
/// hold a value, alone in their row or by a large number, keep their pivots. matched_row: empty where nobody looked for a matching. Then others may turn out to be larger
/// than 1, which changes nothing and returns false.
bool share_with_columns(const Matrix& matrix, int leading, std::span<const int> matched_row, Scaling& scaling);

/// The factors with which all of them are about 1.
Scaling equalized(const Matrix& matrix, int leading);

} // namespace vx
