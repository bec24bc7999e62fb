#pragma once

#include <array>
#include <span>
#include <vector>

#include "order/ordering.h"

namespace vx {

/// The options of METIS, in its own order; -1 leaves the choice to it.
using MetisOptions = std::array<int, 40>;

/// From the words of a Plan. What had a meaning for METIS 4 alone is left to METIS.
MetisOptions metis_options(const std::array<int, 8>& words);

/// Nested dissection by METIS. Of the options it disregards those on the numbering, on dense vertices and on equal ones, which
/// order_reduced() sees to. Throws Failure with METIS's status when it refuses an option.
Ordering dissect_with_metis(const Pattern& graph, std::span<const int> weight, int domains, MetisOptions options,
                            bool merged = false);

/// Parts of about equal weight with few edges between them.
struct Partition {
    std::vector<int> part;      // by vertex
    int cut = 0;                // weight of the edges between parts
};

/// graph: symmetric, without loops. weight by vertex and edge_weight by entry: null for one each. Throws Failure.
Partition partition(const Rows& graph, int parts, const int* weight = nullptr, const int* edge_weight = nullptr);

} // namespace vx
