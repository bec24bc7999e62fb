#pragma once

#include "solve/equations.h"
#include "solve/refine.h"

namespace vx {

/// Improves solutions until each is accepted, or nothing helps: with the factor that there is, then with others. Adds to the steps of the result, and notes
/// whether some column has no solution, and whether memory was lacking for a factor that might have found it.
void improve(const System& system, Equations& equations, int columns, const double* b, double* x, RefineResult& result);

} // namespace vx
