#pragma once

#include <vector>

#include "sparse/rows.h"

namespace vx {

/// Parts without edges between them, and the interface that separates them.
struct Decomposition {
    std::vector<int> perm;      // the vertices of each part, then those of the interface
    std::vector<int> first;     // part p lies at first[p] .. first[p+1]-1, the interface from first.back() on
    int cut = 0;                // edges between the parts before the interface was taken out of them
};

Decomposition decompose(const Pattern& graph, int parts);

} // namespace vx
