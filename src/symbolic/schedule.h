#pragma once

#include <vector>

#include "symbolic/analysis.h"

namespace vx {

/// The supernode tree cut into pieces of work that threads take in turn.
///
/// The first `subtrees` items are whole subtrees, the one with most work first; after them comes every supernode above them,
/// one an item, ascending. Whoever takes items in this order and waits only for descendants cannot deadlock.
struct Schedule {
    std::vector<int> first;         // items()+1, into order
    std::vector<int> order;         // supernodes, ascending inside an item
    int subtrees = 0;

    int items() const { return int(first.size()) - 1; }
};

/// share: the largest part of the whole work that one subtree may have.
Schedule cut(const Analysis& analysis, double share);

} // namespace vx
