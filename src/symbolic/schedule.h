#pragma once

#include <span>
#include <vector>

#include "symbolic/analysis.h"

namespace vx {

/// The supernode tree cut into pieces of work that threads take in turn.
///
/// Each of the first `subtrees` items is a whole subtree, or several small ones; the item with most work comes first. After them
/// come the supernodes above them, those farthest from a root first: each alone, or small ones that follow each other. Whoever takes
/// items in this order and waits only for descendants cannot deadlock.
struct Schedule {
    std::vector<int> first;         // items()+1, into order
    std::vector<int> order;         // supernodes, ascending inside an item
    int subtrees = 0;

    int items() const { return int(first.size()) - 1; }
    std::span<const int> supernodes(int item) const { return {order.data() + first[item], std::size_t(first[item + 1] - first[item])}; }
};

/// work: any measure of it, by supernode. share: the largest part of the whole that one of the first items may have. There are at most
/// about 2/share of them. Supernodes above the subtrees that can only follow each other make one item up to `chain` work together: a
/// change of threads takes longer than a small supernode.
Schedule cut(const std::vector<int>& parent, const std::vector<double>& work, double share, double chain = 0);

/// The schedule with its subtrees in another order: those of the first part of the tree, of the second one, and so on. All parts have about the
/// same work. What stands above the subtrees comes last: threads would wait for each other at the top of every part.
Schedule part_by_part(const Schedule& schedule, const std::vector<double>& work, int parts);

} // namespace vx
