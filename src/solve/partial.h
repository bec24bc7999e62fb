#pragma once

#include <functional>

#include "solve/refine.h"

// Solves for some equations only, as parts of whole solutions that can be improved.

namespace vx {

/// x := whole solutions for some columns.
using WholeSolve = std::function<RefineResult(int columns, const double* b, double* x)>;

/// The marked equations of a partial solve. compressed: columns of b and x hold nothing but these.
RefineResult solve_marked(const Analysis& a, bool compressed, int columns, const double* b, double* x, const WholeSolve& solve_whole);

/// The equations before a Schur complement; its own keep their right-hand sides. solve: with the matrix that it gets.
RefineResult solve_leading(const Matrix& matrix, const Analysis& a, int columns, const double* b, double* x,
                           const std::function<RefineResult(const Matrix& leading, int columns, const double* b, double* x)>& solve);

} // namespace vx
