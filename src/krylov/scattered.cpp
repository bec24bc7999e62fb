#include "krylov/scattered.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <utility>

#include "krylov/spatial.h"
#include "sparse/adjacency.h"
#include "sparse/permutation.h"

namespace vx {

double share_out_of_reach(const Rows& rows)
{
    constexpr int line = 8, window = 512, every = 8;    // values that come together, rows whose values remain near, windows for one that is looked at
    constexpr int few = 2 * every * window;
    std::vector<int> seen(rows.n / line + 1, -1);       // since which row
    std::int64_t entries = 0, far = 0;
    for (int first = 0; first + window < rows.n; first += rows.n > few ? every * window : window) {
        const int middle = rows.end(first + window - 1), end = rows.end(std::min(first + 2 * window, rows.n) - 1);
        for (int k = rows.first(first); k < end; ++k) {
            const bool is_far = std::exchange(seen[rows.column(k) / line], first) != first;
            if (k >= middle) ++entries, far += is_far;
        }
    }
    return double(far) / std::max<std::int64_t>(entries, 1);
}

namespace {

/// Between neighbours, as a part of all rows.
double average_distance(const Rows& rows)
{
    double sum = 0;
    for (int i = 0; i < rows.n; ++i)
        for (int k = rows.first(i); k < rows.end(i); ++k) sum += std::abs(i - rows.column(k));
    return sum / rows.n / rows.entries();
}

std::vector<int> positions(const std::vector<int>& order)
{
    std::vector<int> position(order.size());
    invert(order, position.data());
    return position;
}

} // namespace

/// All searches are slow in such a matrix, but a first one can help the others.
void NearOrder::find(const Rows& rows)
{
    constexpr double far = 0.1;                 // nearer ones gain less than the order takes
    if (!is_empty() || average_distance(rows) <= far) return;
    const Pattern given = adjacency_of_triangle(rows);
    const std::vector<int> order = order_by_search(given);
    std::vector<int> position = positions(order);
    const auto from = [&](int k) { return order[k]; };
    const auto to = [&](int v) { return position[v]; };
    const Pattern graph = filtered(given, given.n, from, to, [](int, int) { return true; });
    const std::vector<int> near = positions(order_by_levels(graph));
    for (int& p : position) p = near[p];
    position_ = std::move(position);
}

const Arranged& NearOrder::place(const Rows& rows)
{
    if (pattern_.matches(rows)) return placed_;
    pattern_ = {};                              // also if there is no memory for what follows
    placed_ = permute(rows, position_, true);
    for (int& start : placed_.start) ++start;
    for (int& column : placed_.column) ++column;
    pattern_ = PatternPrint(rows);
    return placed_;
}

} // namespace vx
