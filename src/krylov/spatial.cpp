#include "krylov/spatial.h"

#include <algorithm>
#include <cmath>

#include "order/level_structure.h"

namespace vx {

bool is_spatial(const Pattern& graph)
{
    if (graph.n == 0) return false;
    const double average = double(graph.entries()) / graph.n;
    for (int v = 0; v < graph.n; ++v) {
        const int neighbours = graph.start[v + 1] - graph.start[v];
        if (neighbours >= 3 * average) return false;
    }
    std::vector<int> near(graph.n), open(graph.n, 1), level_start(graph.n + 1);
    int root = 0;
    const int levels = find_far_root({graph, open.data()}, root, level_start.data(), near.data());
    return graph.n > 2 * std::sqrt(double(graph.n)) * levels;
}

std::vector<int> order_by_levels(const Pattern& graph)
{
    std::vector<int> order(graph.n), open(graph.n, 1), level_start(graph.n + 1);
    reverse_cuthill_mckee(graph, order.data(), open.data(), level_start.data());
    return order;
}

} // namespace vx
