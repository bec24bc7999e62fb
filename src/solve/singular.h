#pragma once

#include "solve/solve.h"

namespace vx {

/// Whether rounding errors are all that keeps the matrix, or what stands before a Schur block, from being singular; solutions are huge and wrong then. For the types whose
/// pivots are never replaced. Structurally symmetric ones also seem so where pivots change places inside blocks for their units: general factors are not misled. Costs some
/// solves when a pivot looks suspicious, else next to nothing.
bool is_singular(const Matrix& matrix, const Analysis& analysis, const Factor& factor, int threads);

} // namespace vx
