#include <amd.h>

#include <new>
#include <numeric>

#include "base/error.h"
#include "order/dissection/dissect.h"
#include "order/groups.h"

namespace vx {

namespace {

/// Equal vertices are merged first when that makes the graph clearly smaller.
Ordering dissect_merged(const Pattern& graph, std::span<const int> weight, const OrderingOptions& options)
{
    const Groups groups = equal_vertices(graph);
    if (groups.count() > 0.85 * graph.n) return dissect(graph, weight, options);
    return expanded(dissect(quotient(graph, groups), groups.weights(weight), options, true), groups);
}

} // namespace

Ordering order(const Pattern& graph, std::span<const int> weight, const OrderingOptions& options)
{
    const bool dissection = options.method == Plan::Method::dissection || options.method == Plan::Method::dissection_metis5;
    if (dissection || options.parallel) return dissect_merged(graph, weight, options);
    Ordering result;
    result.perm.resize(graph.n);
    std::iota(result.perm.begin(), result.perm.end(), 0);
    if (graph.entries() == 0) return result;
    double info[AMD_INFO];
    const int status = amd_order(graph.n, graph.start.data(), graph.index.data(), result.perm.data(), nullptr, info);
    if (status == AMD_OUT_OF_MEMORY) throw std::bad_alloc();
    if (status != AMD_OK && status != AMD_OK_BUT_JUMBLED) throw Failure(ErrorClass::ordering, status, "minimum degree failed");
    result.operations = graph.n + 2 * info[AMD_NMULTSUBS_LDL];
    return result;
}

} // namespace vx
