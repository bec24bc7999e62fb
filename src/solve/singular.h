#pragma once

#include "solve/solve.h"

namespace vx {

/// Whether rounding errors are all that keeps the matrix from being singular; solutions are huge and wrong then. For the types whose
/// pivots are never replaced. Costs some solves when a pivot looks suspicious, else next to nothing. A matrix with a Schur block is
/// taken as it is.
bool is_singular(const Matrix& matrix, const Analysis& analysis, const Factor& factor, int threads);

} // namespace vx
