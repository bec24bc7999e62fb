#pragma once

#include "solve/solve.h"

namespace vx {

/// Looks whether rounding errors turned signs of pivots, so that the inertia of a real symmetric factor is not that of the matrix, and
/// counts those of a few wrong pivots anew. Such a factor counts as one with a replaced pivot. Costs half a solve when pivots are of very different
/// size, else nothing; a dozen solves where some are wrong.
void mend_inertia(const Matrix& matrix, const Analysis& analysis, Factor& factor, int threads);

} // namespace vx
