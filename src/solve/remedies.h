#pragma once

#include "solve/acceptance.h"
#include "solve/refine.h"

namespace vx {

/// Improves one column, whose x holds a first solution, until it is accepted, by whatever helps first.
/// Returns whether x is accepted, or good enough for a nearly singular matrix. Adds to the steps of the result, and notes where memory was lacking.
bool improve(const System& system, Acceptance& rule, const double* b, double* x, RefineResult& result);

} // namespace vx
