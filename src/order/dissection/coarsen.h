#pragma once

#include <vector>

#include "order/dissection/graph.h"

namespace vx::dissection {

/// A graph made of pairs of neighbours of a finer one.
struct Level {
    Graph graph;
    std::vector<int> vertex_of;         // by vertex of the finer graph
};

/// Coarser and coarser graphs, at least one. limit: no coarse vertex becomes heavier, target: small enough.
/// seed: 0, or the number of a shuffled order in which vertices look for partners.
/// marker: scratch of the calling thread, all -1 before and after.
std::vector<Level> coarsen(const Graph& graph, int target, int limit, int seed, std::vector<int>& marker);

} // namespace vx::dissection
