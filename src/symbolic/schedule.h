#pragma once

#include <vector>

#include "symbolic/analysis.h"

namespace vx {

/// The supernode tree cut into pieces of work that threads take in turn.
///
/// Each of the first `subtrees` items is a whole subtree, or several small ones; the item with most work comes first. After them
/// comes every supernode above them, one an item, ascending. Whoever takes items in this order and waits only for descendants
/// cannot deadlock.
struct Schedule {
    std::vector<int> first;         // items()+1, into order
    std::vector<int> order;         // supernodes, ascending inside an item
    int subtrees = 0;

    int items() const { return int(first.size()) - 1; }
};

/// share: the largest part of the whole work that one of the first items may have. There are at most about 2/share of them.
Schedule cut(const Analysis& analysis, double share);

} // namespace vx
