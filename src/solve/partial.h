#pragma once

#include <functional>

#include "solve/refine.h"

// Solves for some equations only, as parts of whole solutions that can be improved.

namespace vx {

/// x := whole solutions for some columns.
using WholeSolve = std::function<RefineResult(int columns, const double* b, double* x)>;

/// The marked equations of a partial solve. compressed: columns of b and x hold nothing but these.
RefineResult solve_marked(const Analysis& a, bool compressed, int columns, const double* b, double* x, const WholeSolve& solve_whole);

/// The equations before a Schur complement; its own keep their right-hand sides.
RefineResult solve_leading(const Analysis& a, int columns, const double* b, double* x, const WholeSolve& solve_whole);

/// A single step beside a Schur complement S that another factor gave: the first one has no passes that go with it. A symmetric matrix serves as its own,
/// [1 0; A21·A11⁻¹ 1] · [A11 0; 0 S] · [1 A11⁻¹·A12; 0 1]. Other types have steps for A11 alone, which the backward one solves for.
RefineResult solve_step(const Analysis& a, const Factor& factor, SolveOptions options, int columns, const double* b, double* x);

} // namespace vx
