#include "order/level_structure.h"

#include <algorithm>

namespace vx {

int OpenGraph::degree(int v) const
{
    int count = 0;
    for_each_neighbour(v, [&](int) { ++count; });
    return count;
}

namespace {

/// Writes the component of the root in the order of its levels, each of which is announced by where it begins and once more at
/// the end. Returns the size.
template <class Announce> int search(const OpenGraph& graph, int root, int* vertices, Announce&& announce)
{
    int found = 0;
    const auto take = [&](int v) {
        graph.open[v] = 0;
        vertices[found++] = v;
    };
    take(root);
    announce(0);
    for (int next = 0; next < found;) {
        const int end = found;
        announce(end);
        for (; next < end; ++next) graph.for_each_neighbour(vertices[next], take);
    }
    for (int k = 0; k < found; ++k) graph.open[vertices[k]] = 1;
    return found;
}

} // namespace

int find_levels(const OpenGraph& graph, int root, int* level_start, int* vertices)
{
    int* next = level_start;
    search(graph, root, vertices, [&](int start) { *next++ = start; });
    return int(next - level_start) - 1;
}

int find_far_root(const OpenGraph& graph, int& root, int* level_start, int* vertices)
{
    int levels = find_levels(graph, root, level_start, vertices);
    for (const int size = level_start[levels]; levels > 1 && levels < size;) {
        root = *std::min_element(vertices + level_start[levels - 1], vertices + size,
                                 [&](int u, int v) { return graph.degree(u) < graph.degree(v); });
        const int before = levels;
        levels = find_levels(graph, root, level_start, vertices);
        if (levels <= before) break;
    }
    return levels;
}

int find_degrees(const OpenGraph& graph, int root, int* degree, int* vertices)
{
    const int size = search(graph, root, vertices, [](int) {});
    for (int k = 0; k < size; ++k) degree[vertices[k]] = graph.degree(vertices[k]);
    return size;
}

namespace {

/// Vertices of lower degree first, the others as they are. There are few of them, as a rule.
void sort_by_degree(int* first, int* last, const int* degree)
{
    constexpr int most_to_insert = 16;
    if (last - first > most_to_insert) return std::stable_sort(first, last, [=](int u, int v) { return degree[u] < degree[v]; });
    for (int* next = first; next < last; ++next) {
        const int v = *next;
        int* place = next;
        for (; place > first && degree[v] < degree[place[-1]]; --place) *place = place[-1];
        *place = v;
    }
}

/// reverse_cuthill_mckee() with known degrees.
int order_from(const OpenGraph& graph, int root, const int* degree, int* order)
{
    int size = 0;
    const auto take = [&](int v) {
        graph.open[v] = 0;
        order[size++] = v;
    };
    take(root);
    for (int next = 0; next < size; ++next) {
        const int first = size;
        graph.for_each_neighbour(order[next], take);
        sort_by_degree(order + first, order + size, degree);
    }
    std::reverse(order, order + size);
    return size;
}

} // namespace

int reverse_cuthill_mckee(const OpenGraph& graph, int root, int* degree, int* order)
{
    find_degrees(graph, root, degree, order);
    return order_from(graph, root, degree, order);
}

void reverse_cuthill_mckee(const Rows& edges, int* order, int* open, int* level_start)
{
    const OpenGraph graph{edges, open};
    std::fill_n(open, edges.n, 1);
    for (int i = 0, next = 0; i < edges.n; ++i) {
        if (!open[i]) continue;
        int root = i;
        const int size = level_start[find_far_root(graph, root, level_start, order + next)];
        int* const degree = level_start;                    // nobody needs the levels any more
        std::for_each(order + next, order + next + size, [&](int v) { degree[v] = edges.end(v) - edges.first(v); });
        next += order_from(graph, root, degree, order + next);
    }
}

int find_level_separator(const OpenGraph& graph, int root, int* separator, int* level_start, int* vertices)
{
    const int levels = find_far_root(graph, root, level_start, vertices);
    const auto from = [&](int level) { return vertices + level_start[level]; };
    int* end = separator;
    if (levels < 3) {
        end = std::copy(vertices, from(levels), separator);
    } else {
        constexpr int next = 2;                             // a mark of open vertices
        const int middle = levels / 2;
        const auto mark = [&](int value) {
            std::for_each(from(middle + 1), from(middle + 2), [&](int v) { graph.open[v] = value; });
        };
        mark(next);
        end = std::copy_if(from(middle), from(middle + 1), separator, [&](int v) {
            bool touches = false;
            graph.for_each_neighbour(v, [&](int u) { touches |= graph.open[u] == next; });
            return touches;
        });
        mark(1);
    }
    std::for_each(separator, end, [&](int v) { graph.open[v] = 0; });
    return int(end - separator);
}

} // namespace vx
