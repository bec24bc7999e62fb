#pragma once

#include <span>

#include "order/ordering.h"

namespace vx {

/// Nested dissection on all threads. The order depends on the graph alone: not on the number of threads or wanted domains, nor on
/// what other threads of the process do. merged: the graph stands for a larger one whose equal vertices were merged.
Ordering dissect(const Pattern& graph, std::span<const int> weight, const OrderingOptions& options, bool merged = false);

/// How many of these threads are worth it. On busy processors a dissection of middle size takes less time without a team.
int threads_for_dissection(const Pattern& graph, int threads);

} // namespace vx
