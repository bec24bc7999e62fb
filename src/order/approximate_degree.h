#pragma once

#include <limits>

#include "order/ordering.h"

namespace vx {

/// Approximate minimum degree. libamd finds the same orders, but mostly takes up to 1.5 times as long, and eight times where some rows have a thousand entries.
/// Nor could it end early. Vertices with more than so many neighbours come last, whatever their degrees are.
/// graph: symmetric, without loops. most_operations: when the order and a factorization take more, nobody needs them. What is left gets any order then,
/// and there are infinitely many operations.
Ordering approximate_minimum_degree(const Pattern& graph, double longest, double most_operations = std::numeric_limits<double>::infinity());

} // namespace vx
