#pragma once

#include "order/ordering.h"

namespace vx {

/// Approximate minimum degree. Vertices with more than so many neighbours come last, whatever their degrees are.
/// graph: symmetric, without loops.
Ordering approximate_minimum_degree(const Pattern& graph, double longest);

} // namespace vx
