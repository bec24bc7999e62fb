#include "order/metis.h"

#include <algorithm>
#include <mutex>
#include <new>

#include <metis.h>

#include "base/error.h"

namespace vx {

static_assert(sizeof(idx_t) == sizeof(int));

namespace {

/// To be held during every call of METIS. It replaces signal handlers of the process and draws from the random numbers of the C
/// library, so that calls side by side would disturb each other and find other results each time.
std::mutex metis_turn;

} // namespace

Partition partition(const Rows& graph, int parts, const int* weight, const int* edge_weight)
{
    Partition result{std::vector<int>(graph.n, 0), 0};
    parts = std::min(parts, graph.n);
    if (parts <= 1) return result;                      // METIS would divide by zero

    // METIS asks for arrays that it may write.
    std::vector<int> start(graph.n + 1, 0), index(graph.entries()), weights, edge_weights;
    for (int v = 0; v < graph.n; ++v) start[v + 1] = graph.end(v);
    for (int k = 0; k < graph.entries(); ++k) index[k] = graph.column(k);
    if (weight) weights.assign(weight, weight + graph.n);
    if (edge_weight) edge_weights.assign(edge_weight, edge_weight + graph.entries());

    int n = graph.n, constraints = 1;
    const std::lock_guard turn(metis_turn);
    const int status = METIS_PartGraphKway(&n, &constraints, start.data(), index.data(), weight ? weights.data() : nullptr,
                                           nullptr, edge_weight ? edge_weights.data() : nullptr, &parts, nullptr, nullptr,
                                           nullptr, &result.cut, result.part.data());
    if (status == METIS_ERROR_MEMORY) throw std::bad_alloc();
    if (status != METIS_OK) throw Failure(ErrorClass::ordering, status, "the graph could not be divided");
    return result;
}

} // namespace vx
