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

/// Whether many vertices have at most two neighbours, as in power grids and circuits, or all have three or less on average: ladders of
/// equations open from their ends.
bool is_thin(const Pattern& graph);

/// Eliminates vertices with at most two neighbours as long as there are any, those with fewer first, and orders what is left by the
/// method. Minimum degree would begin in the same way but takes several times as long. longest: vertices with more neighbours than that, and
/// what stands between them and another one, are left to the method.
Ordering order_thinned(const Pattern& graph, int longest, const OrderingMethod& method);

} // namespace vx
