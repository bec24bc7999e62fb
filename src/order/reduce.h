#pragma once

#include <functional>
#include <span>

#include "order/ordering.h"

namespace vx {

/// Orders a graph with weights; merged: its vertices stand for several ones of a larger graph.
using OrderingMethod = std::function<Ordering(const Pattern& graph, std::span<const int> weight, bool merged)>;

/// Lets the method order less: equal vertices count as one when that makes the graph clearly smaller, and with dense > 0 vertices
/// with at least so many times the average number of neighbours come last, behind all parts.
Ordering order_reduced(const Pattern& graph, std::span<const int> weight, double dense, const OrderingMethod& method);

} // namespace vx
