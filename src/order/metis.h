#pragma once

#include <vector>

#include "sparse/rows.h"

namespace vx {

/// Parts of about equal weight with few edges between them.
struct Partition {
    std::vector<int> part;      // by vertex
    int cut = 0;                // weight of the edges between parts
};

/// graph: symmetric, without loops. weight by vertex and edge_weight by entry: null for one each. Throws Failure.
Partition partition(const Rows& graph, int parts, const int* weight = nullptr, const int* edge_weight = nullptr);

} // namespace vx
