#pragma once

#include "api/request.h"

namespace vx {

/// The iterative mode: solves with a Krylov method, for which analysis and factorization make a preconditioner. Phases that it does not
/// know do nothing. Returns the error word; throws Failure.
int iterate(const Request& request);

} // namespace vx
