#pragma once

#include <functional>

#include "krylov/iterative_solver.h"

namespace vx {

/// Calls work with a system whose numbers have squares: those of very large and very small ones don't exist. Divides the matrix and each right-hand
/// side by powers of two where that is needed, and multiplies what was found. b is no part of x in this call.
IterativeResult within_reach(const zema_pars& rules, const IterativeCall& caller, const std::function<IterativeResult(const IterativeCall&)>& work);

} // namespace vx
