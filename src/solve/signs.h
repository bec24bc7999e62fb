#pragma once

#include "solve/solve.h"

namespace vx {

/// Looks whether rounding errors turned signs of pivots, so that the inertia of a real symmetric factor is not that of the matrix. Then it is taken from a factor
/// with other pivots, which solves mostly need as well, and this one counts as one with a replaced pivot. Costs half a solve when pivots are of very different
/// size, else nothing.
void mend_inertia(const Matrix& matrix, const Analysis& analysis, Factor& factor, int threads);

} // namespace vx
