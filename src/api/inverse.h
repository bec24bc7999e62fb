#pragma once

#include "api/request.h"
#include "inverse/schur.h"

namespace vx {

/// Phase -22: the caller's values become the entries of the inverse at the same places. Returns the error word; throws Failure.
int invert(const Request& request);

/// add_schur() for callers: returns 0, or 1 and says why.
int add_or_explain(const Analysis& analysis, const Factor& factor, const SchurWindow& window);

/// Replaces the upper triangle in the caller's arrays, numbered from 1, by both triangles. The arrays must be long enough.
void widen_triangle(int n, int* ia, int* ja, double* a, bool complex);

} // namespace vx
