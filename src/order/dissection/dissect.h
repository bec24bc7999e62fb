#pragma once

#include <span>

#include "order/ordering.h"

namespace vx {

/// Nested dissection on all threads. The order depends on the graph alone: not on the number of threads or wanted domains, nor on
/// what other threads of the process do. merged: the graph stands for a larger one whose equal vertices were merged.
Ordering dissect(const Pattern& graph, std::span<const int> weight, const OrderingOptions& options, bool merged = false);

} // namespace vx
