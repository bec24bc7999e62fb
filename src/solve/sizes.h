#pragma once

#include <vector>

#include "sparse/values.h"

namespace vx {

/// Rows and columns divided by these leave entries of at most 1, and after some passes one of about 1 in each.
struct Sizes { std::vector<double> row, column; };

inline Sizes all_equal(int n, double size) { return {std::vector<double>(n, size), std::vector<double>(n, size)}; }

/// Each pass halves the exponents of what is left. Triangles count as the whole matrix; both sides of it then get the same sizes.
void fit_sizes(Sizes& sizes, const Matrix& matrix, int passes);

} // namespace vx
