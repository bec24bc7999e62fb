#pragma once

#include <vector>

#include "sparse/rows.h"

namespace vx {

// Exact factors of large grids in space are huge. Incomplete ones are better in an order that keeps neighbours together than in one
// that avoids fill.

/// Whether the graph looks like such a grid: no vertex stands out, and the levels by distance are wide in its largest part.
bool is_spatial(const Pattern& graph);

/// Neighbours together: a reverse Cuthill–McKee order.
std::vector<int> order_by_levels(const Pattern& graph);

/// Neighbours together in less time and hardly as well: in the order in which a search finds them.
std::vector<int> order_by_search(const Pattern& graph);

} // namespace vx
