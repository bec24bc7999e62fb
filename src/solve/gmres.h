#pragma once

#include <cstdint>
#include <functional>

namespace vx {

/// out := op · in for one vector of values, complex ones as pairs. They may be the same.
using ColumnOperator = std::function<void(const double* in, double* out)>;

/// Adds to x what at most so many steps of GMRES find for A · dx = r, with an approximate inverse of A on the right, until `reduction` times the residual is left.
void correct_by_gmres(bool complex, std::int64_t n, const ColumnOperator& multiply, const ColumnOperator& precondition, int most, double reduction,
                      const double* r, double* x);

} // namespace vx
