#pragma once

#include <vector>

#include "solve/equations.h"
#include "solve/refine.h"

namespace vx {

/// Improves these columns of x until each is accepted, or nothing helps: with the factor that there is, then with others. Returns the verdict on the worst one.
/// Adds to the steps of the result, and notes whether memory was lacking for a factor that might have helped.
Verdict improve(const System& system, Equations& equations, const std::vector<int>& columns, const double* b, double* x, RefineResult& result);

} // namespace vx
