#pragma once

#include <vector>

#include "sparse/rows.h"

namespace vx {

/// Constraints that fix one variable each: equations of a symmetric matrix that have no diagonal entry and a single other one, once earlier such
/// variables are known. Returns each variable with its constraint behind it, in the order in which they become known. Empty where they are too few
/// to matter. upper: the triangle; graph: its graph without loops.
std::vector<int> fixed_variables(const Rows& upper, const Pattern& graph);

} // namespace vx
