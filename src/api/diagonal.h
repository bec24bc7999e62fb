#pragma once

#include "api/request.h"
#include "solve/diagonal.h"

namespace vx {

// Matrices with one entry in each row and column are solved at once, without a factor.

/// Whether the handle has what factors of such a matrix are made with.
bool has_diagonal_analysis(const Request& request);

/// Whether a call is about such a matrix and does not ask for anything that takes a factor. Sets was_diagonal where a factor must be made
/// for a matrix that had none so far, and the phase to one that analyses, unless it is 33, which threads may call side by side.
bool needs_no_factor(Request& request);

/// Returns the error word; throws Failure.
int solve_without_factor(const Request& request);

/// Throws Failure, which names the row, when the check found one without a pivot or a value that is no number.
void require_pivots(const DiagonalCheck& check);

} // namespace vx
