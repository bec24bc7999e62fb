#pragma once

#include "factor/factor.h"
#include "symbolic/analysis.h"

namespace vx {

struct SolveOptions {
    bool transposed = false;
    int step = 0;               // 0: everything; otherwise the single passes that callers number
    int partial = 0;            // 1: sparse right-hand sides, 2: b and x hold the marked equations only
    int threads = 1;
};

/// x := A⁻¹ · b for `columns` right-hand sides of n values each, complex ones as pairs. b may be x. Throws Failure.
///
/// Equations of a Schur block keep their right-hand sides. Single steps leave off and go on in factor order; those of an L·D·Lᵀ
/// factor take the Schur equations along. Partial solves read and write nothing but the marked equations.
void solve(const Analysis& analysis, const Factor& factor, const SolveOptions& options, int columns, const double* b, double* x);

} // namespace vx
