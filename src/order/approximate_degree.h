#pragma once

#include <limits>

#include "order/ordering.h"

namespace vx {

/// Approximate minimum degree. Vertices with more than so many neighbours come last, whatever their degrees are.
/// graph: symmetric, without loops. most_operations: when the order and a factorization take more, nobody needs them. What is left gets any order then,
/// and there are infinitely many operations.
Ordering approximate_minimum_degree(const Pattern& graph, double longest, double most_operations = std::numeric_limits<double>::infinity());

} // namespace vx
