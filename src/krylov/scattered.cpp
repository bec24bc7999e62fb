#include "krylov/scattered.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <utility>

#include "krylov/spatial.h"
#include "sparse/adjacency.h"
#include "sparse/algebra.h"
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
template <class T> double average_distance(const Entries<T>& A)
{
    double sum = 0;
    A.each([&](int i, int j, T) { sum += std::abs(i - j); });
    return sum / A.rows.n / A.rows.entries();
}

std::vector<int> positions(const std::vector<int>& order)
{
    std::vector<int> position(order.size());
    invert(order, position.data());
    return position;
}

} // namespace

/// All searches are slow in such a matrix, but a first one can help the others.
template <class T> std::vector<int> near_positions(const Entries<T>& A)
{
    constexpr double far = 0.1;                 // nearer ones gain less than the order takes
    if (average_distance(A) <= far) return {};
    const Pattern given = adjacency_of_triangle(A.rows);
    const std::vector<int> order = order_by_search(given);
    std::vector<int> position = positions(order);
    const auto from = [&](int k) { return order[k]; };
    const auto to = [&](int v) { return position[v]; };
    const Pattern graph = filtered(given, given.n, from, to, [](int, int) { return true; });
    const std::vector<int> near = positions(order_by_levels(graph));
    for (int& p : position) p = near[p];
    return position;
}
template std::vector<int> near_positions(const Entries<double>&);
template std::vector<int> near_positions(const Entries<Complex>&);

} // namespace vx
