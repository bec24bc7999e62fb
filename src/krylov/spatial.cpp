#include "krylov/spatial.h"

#include <cmath>
#include <utility>

#include "order/level_structure.h"

namespace vx {

bool is_spatial(const Pattern& graph)
{
    for (int v = 0; v < graph.n; ++v)               // some have many more neighbours than others
        if (double(graph.start[v + 1] - graph.start[v]) * graph.n >= 3.0 * graph.entries()) return false;
    std::vector<int> found(graph.n), open(graph.n, 1), level_start(graph.n + 1);
    int largest = 0, levels = 0;                    // fixed values, and equations that have nothing to do with each other, are parts of their own
    for (int v = 0; v < graph.n && largest <= graph.n / 2; ++v) {
        if (!open[v]) continue;
        const OpenGraph part{graph, open.data()};
        const int size = level_start[find_levels(part, v, level_start.data(), found.data())];
        if (size > largest) largest = size, levels = find_levels(part, found[size - 1], level_start.data(), found.data());
        for (int k = 0; k < size; ++k) open[found[k]] = 0;
    }
    return largest > 1000 && largest > 2 * std::sqrt(double(largest)) * levels;
}

std::vector<int> order_by_levels(const Pattern& graph)
{
    std::vector<int> order(graph.n), open(graph.n, 1), level_start(graph.n + 1);
    reverse_cuthill_mckee(graph, order.data(), open.data(), level_start.data());
    return order;
}

std::vector<int> order_by_search(const Pattern& graph)
{
    std::vector<int> order;
    std::vector<char> found(graph.n, false);
    order.reserve(graph.n);
    const auto take = [&](int v) {
        if (!std::exchange(found[v], true)) order.push_back(v);
    };
    for (int root = 0; root < graph.n; ++root) {
        const std::size_t first = order.size();
        take(root);
        for (std::size_t next = first; next < order.size(); ++next)
            for (int k = graph.start[order[next]]; k < graph.start[order[next] + 1]; ++k) take(graph.index[k]);
    }
    return order;
}

} // namespace vx
