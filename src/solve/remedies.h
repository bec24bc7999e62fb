#pragma once

#include <memory>

#include "solve/acceptance.h"
#include "solve/other_factors.h"
#include "solve/refine.h"

namespace vx {

/// Improves one column, whose x holds a first solution, until it is accepted, by whatever helps first.
/// Returns whether x is accepted, or good enough for a nearly singular matrix. Adds to the steps of the result, and notes where memory was lacking.
/// columns: how many need help, this one included. helped: the other factor that did, if any; once there is one, nobody tries the factor of the system.
bool improve(const System& system, Acceptance& rule, int columns, const double* b, double* x, RefineResult& result,
             std::shared_ptr<const OtherFactor>& helped);

/// The same system with another factor, which has to outlive it.
System with_factor(const System& system, const OtherFactor& other);

} // namespace vx
