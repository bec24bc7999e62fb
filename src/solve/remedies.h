#pragma once

#include "solve/acceptance.h"

namespace vx {

/// Improves one column, whose x holds a first solution that rule has just looked at, until it is accepted, by whatever helps first.
/// Returns whether x is accepted, or good enough for a nearly singular matrix. Adds to the steps.
bool improve(const System& system, Acceptance& rule, const double* b, double* x, int& steps);

} // namespace vx
