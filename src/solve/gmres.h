#pragma once

#include <cstdint>
#include <functional>
#include <vector>

namespace vx {

/// out := op · in for one vector of values, complex ones as pairs. They may be the same.
using ColumnOperator = std::function<void(const double* in, double* out)>;

/// The same for the matrix. Returns how large rounding errors may be in out, as its norm.
using NoisyProduct = std::function<double(const double* in, double* out)>;

/// When GMRES ends without success: after `steps`, or when the pace of the last `few` shows that these won't do.
struct Patience {
    int steps, few;
};

/// Adds to x what GMRES finds for A · dx = r, with an approximate inverse of A on the right, until `reduction` times the residual is left. Returns the
/// steps. null: gets a vector of which A leaves no more than rounding errors, as far as norms tell, where one turned up; else it stays empty.
int correct_by_gmres(bool complex, std::int64_t n, const NoisyProduct& multiply, const ColumnOperator& precondition, Patience patience, double reduction,
                     const double* r, double* x, std::vector<double>& null);

} // namespace vx
