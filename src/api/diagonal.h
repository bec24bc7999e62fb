#pragma once

#include "api/request.h"

namespace vx {

// Matrices with one entry in each row and column are solved at once, without a factor.

/// Whether a call is about such a matrix and does not ask for anything that takes a factor. Changes the phase where a factor must be made
/// for a matrix that had none so far.
bool needs_no_factor(Request& request);

/// Returns the error word; throws Failure.
int solve_without_factor(const Request& request);

} // namespace vx
