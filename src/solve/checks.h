#pragma once

#include "solve/error_bounds.h"
#include "solve/system.h"

// Whether solutions are checked: a look at the residual takes as long as a tenth of the solve, or as long as that of a very sparse system.

namespace vx {

/// Whether a call gives whole solutions: no single steps, no partial solve, no Schur block.
bool gives_solutions(const Analysis& analysis, const SolveOptions& solve);

/// Whether this solve is checked if it has the matrix. Partial solves are if pivots are in doubt.
bool is_checked(const Analysis& analysis, const Factor& factor, const SolveOptions& solve);

/// Gets a new factor ready for that, with a copy of the matrix for solves that don't bring it.
void prepare_checks(const Matrix& matrix, const Analysis& analysis, Factor& factor, int threads);

/// After how many solves it pays to find bounds for the errors of a factor, which mostly spare the look.
std::int64_t solves_worth_bounds(const Analysis& analysis);

/// Whether solutions are known to be right without a look at the residual.
bool must_hold(const System& system, const ErrorBounds* bounds, int columns, const double* b, const double* x);

} // namespace vx
