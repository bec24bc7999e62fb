#pragma once

#include <memory>

#include "solve/acceptance.h"
#include "solve/other_factors.h"
#include "solve/refine.h"

namespace vx {

/// What one column tells of the next ones.
struct Help {
    std::shared_ptr<const OtherFactor> factor;          // that solved it; null: that of the system did, or none
    bool is_singular = false;                           // the matrix
};

/// Improves one column, whose x holds a first solution, until it is accepted, by whatever helps first.
/// Returns whether x is accepted, or good enough for a nearly singular matrix. Adds to the steps of the result, and notes where memory was lacking.
/// creeps: see Fit. columns: how many need help, this one included. help: of earlier columns; once another factor helped, nobody tries that of the system.
bool improve(const System& system, Acceptance& rule, int columns, const double* b, double* x, bool creeps, RefineResult& result, Help& help);

/// The same system with another factor, which has to outlive it.
System with_factor(const System& system, const OtherFactor& other);

} // namespace vx
