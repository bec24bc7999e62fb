#include "order/groups.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

#include "base/random.h"

namespace vx {

std::vector<int> Groups::weights(std::span<const int> weight) const
{
    std::vector<int> sum(count(), 0);
    for (int g = 0; g < count(); ++g)
        for (const int v : members(g)) sum[g] += weight.empty() ? 1 : weight[v];
    return sum;
}

namespace {

/// Equal sums of well mixed numbers tell equal lists. Should two others ever agree, the order is no less valid.
template <class Mixed> std::uint64_t key_of_neighbours(const Pattern& graph, int v, const Mixed& mixed)
{
    std::uint64_t key = mixed(v);
    for (int p = graph.start[v]; p < graph.start[v + 1]; ++p) key += mixed(graph.index[p]);
    return key;
}

} // namespace

bool has_many_equal_vertices(const Pattern& graph)
{
    const int step = graph.n / 500 + 1;
    const auto degree = [&](int v) { return graph.start[v + 1] - graph.start[v]; };
    const auto sum = [&](int v) { return key_of_neighbours(graph, v, [](std::uint64_t u) { return u; }); };     // tells most others apart
    int others = ((graph.n + step - 1) / step - 1) / 2;     // so many vertices without an equal one there may be
    for (int v = 0; v < graph.n && others >= 0; v += step) {
        const auto same = [&, own = sum(v)](int u) {
            return degree(u) == degree(v) && sum(u) == own && key_of_neighbours(graph, u, mixed) == key_of_neighbours(graph, v, mixed);
        };
        others -= std::none_of(graph.index.begin() + graph.start[v], graph.index.begin() + graph.start[v + 1], same);
    }
    return others >= 0;
}

Groups pairs_of(const std::vector<int>& partner)
{
    Groups groups;
    for (int i = 0; i < int(partner.size()); ++i) {
        if (partner[i] < i) continue;
        groups.member.push_back(i);
        if (partner[i] > i) groups.member.push_back(partner[i]);
        groups.close();
    }
    return groups;
}

Groups equal_vertices(const Pattern& graph)
{
    std::vector<std::uint64_t> number(graph.n), key(graph.n);
    for (int v = 0; v < graph.n; ++v) number[v] = mixed(v);
    for (int v = 0; v < graph.n; ++v) key[v] = key_of_neighbours(graph, v, [&](int u) { return number[u]; });
    Groups groups;
    groups.member.reserve(graph.n);
    std::vector<bool> taken(graph.n, false);
    for (int v = 0; v < graph.n; ++v) {
        if (taken[v]) continue;
        groups.member.push_back(v);
        for (int p = graph.start[v]; p < graph.start[v + 1]; ++p)
            if (const int u = graph.index[p]; key[u] == key[v] && u > v && !taken[u]) {
                taken[u] = true;
                groups.member.push_back(u);
            }
        groups.close();
    }
    return groups;
}

Pattern quotient(const Pattern& graph, const Groups& groups)
{
    std::vector<int> group_of(graph.n, -1), seen(groups.count(), -1);
    for (int g = 0; g < groups.count(); ++g)
        for (const int i : groups.members(g)) group_of[i] = g;

    Pattern result{groups.count(), {0}, {}};
    for (int g = 0; g < groups.count(); ++g) {
        seen[g] = g;
        for (const int i : groups.members(g)) {
            for (int p = graph.start[i]; p < graph.start[i + 1]; ++p) {
                const int h = group_of[graph.index[p]];
                if (h == -1 || seen[h] == g) continue;
                seen[h] = g;
                result.index.push_back(h);
            }
        }
        result.start.push_back(int(result.index.size()));
    }
    return result;
}

Pattern merged(const Pattern& graph, const Groups& equal)
{
    std::vector<int> number(graph.n, -1);                   // of the first member of each group, which speaks for all
    for (int g = 0; g < equal.count(); ++g) number[equal.members(g)[0]] = g;
    Pattern result{equal.count(), {0}, LargeVector<int>(graph.entries())};
    result.start.reserve(equal.count() + 1);
    int next = 0;
    for (int g = 0; g < equal.count(); ++g) {
        const int v = equal.members(g)[0];
        for (int p = graph.start[v]; p < graph.start[v + 1]; ++p) {     // no branches, which would be guessed wrongly
            result.index[next] = number[graph.index[p]];
            next += result.index[next] >= 0;
        }
        result.start.push_back(next);
    }
    result.index.resize(next);
    return result;
}

Ordering expanded(const Ordering& ordering, const Groups& groups)
{
    Ordering result;
    result.bytes = ordering.bytes;
    std::vector<int> start{0};                          // positions of vertices by positions of groups
    for (const int g : ordering.perm) {
        const auto members = groups.members(g);
        result.perm.insert(result.perm.end(), members.begin(), members.end());
        start.push_back(int(result.perm.size()));
    }
    const auto expand = [&](Range r) { return r.last < r.first ? r : Range{start[r.first], start[r.last + 1] - 1}; };
    std::ranges::transform(ordering.domains, std::back_inserter(result.domains), expand);
    std::ranges::transform(ordering.parts, std::back_inserter(result.parts), expand);
    return result;
}

} // namespace vx
