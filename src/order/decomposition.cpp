#include "order/decomposition.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "order/metis.h"

namespace vx {

Decomposition decompose(const Pattern& graph, int parts)
{
    const auto [part, cut] = partition(graph, parts);
    const auto count_beyond = [&, &part = part](int v, auto&& accept) {
        return int(std::count_if(graph.index.begin() + graph.start[v], graph.index.begin() + graph.start[v + 1],
                                 [&](int u) { return part[u] != part[v] && accept(u); }));
    };
    std::vector<int> beyond(graph.n), boundary;
    std::vector<char> interface(graph.n);
    for (int v = 0; v < graph.n; ++v) {
        beyond[v] = count_beyond(v, [](int) { return true; });
        interface[v] = beyond[v] > 0;
        if (interface[v]) boundary.push_back(v);
    }
    // One end of each edge between two parts is enough: the one with more of them, else a dense row would fill its part.
    std::ranges::stable_sort(boundary, {}, [&](int v) { return beyond[v]; });
    for (const int v : boundary) interface[v] = count_beyond(v, [&](int u) { return !interface[u]; }) > 0;

    Decomposition result{std::vector<int>(graph.n), std::vector<int>(std::max(parts, 1) + 1, 0), cut};
    std::iota(result.perm.begin(), result.perm.end(), 0);
    std::ranges::stable_sort(result.perm, {}, [&, &part = part](int v) { return std::pair(interface[v], part[v]); });
    for (int v = 0; v < graph.n; ++v)
        if (!interface[v]) ++result.first[part[v] + 1];
    std::partial_sum(result.first.begin(), result.first.end(), result.first.begin());
    return result;
}

} // namespace vx
