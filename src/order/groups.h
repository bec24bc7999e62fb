#pragma once

#include <span>
#include <vector>

#include "order/ordering.h"

namespace vx {

/// Vertices that an ordering sees as one: members(g) = member[first[g]] .. member[first[g+1]-1].
struct Groups {
    std::vector<int> first{0}, member;

    int count() const { return int(first.size()) - 1; }
    std::span<const int> members(int g) const { return {member.data() + first[g], std::size_t(first[g + 1] - first[g])}; }
    void close() { first.push_back(int(member.size())); }

    /// What each group weighs; empty weight: one each.
    std::vector<int> weights(std::span<const int> weight = {}) const;
};

/// Partners of two become one, so that they stay together; who is his own partner stays alone.
Groups pairs_of(const std::vector<int>& partner);

/// Vertices with the same neighbours that are neighbours themselves, such as the unknowns of one point.
Groups equal_vertices(const Pattern& graph);

/// Whether that is so for most vertices, from a sample of them.
bool has_many_equal_vertices(const Pattern& graph);

/// One vertex a group, joined when any of their members are. Vertices without a group are left out.
Pattern quotient(const Pattern& graph, const Groups& groups);

/// quotient() for groups of equal vertices, in less time.
Pattern merged(const Pattern& graph, const Groups& equal);

/// The order of the vertices from the order of their groups.
Ordering expanded(const Ordering& ordering, const Groups& groups);

} // namespace vx
