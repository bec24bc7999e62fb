#include "order/reduce.h"

#include "order/groups.h"

namespace vx {

namespace {

Ordering order_merged(const Pattern& graph, std::span<const int> weight, const OrderingMethod& method)
{
    const Groups groups = equal_vertices(graph);
    if (groups.count() > 0.85 * graph.n) return method(graph, weight, false);
    return expanded(method(quotient(graph, groups), groups.weights(weight), true), groups);
}

} // namespace

Ordering order_reduced(const Pattern& graph, std::span<const int> weight, double dense, const OrderingMethod& method)
{
    if (dense <= 0) return order_merged(graph, weight, method);
    Groups others;
    std::vector<int> last;
    for (int v = 0; v < graph.n; ++v) {
        if ((graph.start[v + 1] - graph.start[v]) * double(graph.n) >= dense * graph.entries()) {
            last.push_back(v);
        } else {
            others.member.push_back(v);
            others.close();
        }
    }
    if (last.empty() || others.count() == 0) return order_merged(graph, weight, method);
    Ordering result = expanded(order_merged(quotient(graph, others), others.weights(weight), method), others);
    result.perm.insert(result.perm.end(), last.begin(), last.end());
    return result;
}

} // namespace vx
