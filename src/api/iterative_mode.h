#pragma once

#include "api/request.h"

namespace vx {

/// The iterative mode: solves with a Krylov method, for which analysis and factorization make a preconditioner. Returns the error word;
/// throws Failure.
int solve_iteratively(const Request& request);

} // namespace vx
