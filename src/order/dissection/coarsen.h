#pragma once

#include <vector>

#include "order/dissection/graph.h"

namespace vx::dissection {

/// Coarser and coarser graphs, each made of pairs of neighbours of the one before. The given graph gets its `coarse` entries.
/// limit: no coarse vertex becomes heavier, target: small enough. At least one graph comes back.
/// marker: scratch of the calling thread, all -1 before and after.
std::vector<Graph> coarsen(const Graph& graph, int target, int limit, std::vector<int>& marker);

} // namespace vx::dissection
