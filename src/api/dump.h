#pragma once

#include "api/request.h"

namespace vx {

// Files with what a caller hands in or gets, for a look from outside. Environment variables ask for them; a file that cannot be
// written is left out.

/// Whether there is any such variable. Callers may set them between calls, and small systems notice each look at the environment.
bool asks_for_dumps();

void dump_matrix(const Request& request);

/// The leading block, without the Schur equations, that pivots are paired in.
void dump_leading_block(const Request& request, int schur);

void dump_solution(const Request& request);

} // namespace vx
