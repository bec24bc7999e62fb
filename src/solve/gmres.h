#pragma once

#include <cstdint>
#include <functional>

namespace vx {

/// out := op · in for one vector of values, complex ones as pairs. They may be the same.
using ColumnOperator = std::function<void(const double* in, double* out)>;

/// Adds to x what GMRES finds for A · dx = r in at most `steps` steps, with an approximate inverse of A on the right. Ends early when
/// the residual has become `reduction` times smaller than r. Returns the steps.
int correct_by_gmres(bool complex, std::int64_t n, const ColumnOperator& multiply, const ColumnOperator& precondition, int steps,
                     double reduction, const double* r, double* x);

} // namespace vx
