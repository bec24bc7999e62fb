/*
 * Builds undirected graphs in compressed form, from a few vertices to many thousands, and checks
 * orderings of them. The builders list each edge once and leave it to from_edges() to enter it at
 * both ends. every_kind_of_graph() collects named examples, among them an empty one and some that
 * fall apart into many pieces. expect_valid() takes such a graph with its ordering and checks the
 * permutation first, since the later steps use it as an index.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "order/ordering.h"

/// Graphs that orderings are tested with, and what every ordering must be.
namespace vx::test {

// The neighbours of v are index[start[v]] up to, but without, index[start[v + 1]]. The edges 0-1
// and 1-2 on three vertices give the lists 1 | 0 2 | 1 and the ends 1, 3, 4. Neighbours keep the
// order of the edges, and nothing removes duplicates or loops, so a caller must not pass them.
inline Pattern from_edges(int n, const std::vector<std::pair<int, int>>& edges)
{
    std::vector<std::vector<int>> lists(n);
    for (const auto& [a, b] : edges) {
        lists[a].push_back(b);
        lists[b].push_back(a);
    }
    Pattern p;
    p.n = n;
    for (const auto& list : lists) {
        p.index.insert(p.index.end(), list.begin(), list.end());
        // Adds the end of each list only; the 0 in front has to be there in a new Pattern.
        p.start.push_back(int(p.index.size()));
    }
    return p;
}

/// unknowns at each point that all see each other.
inline Pattern cube(int m, int unknowns = 1)
{
    std::vector<std::pair<int, int>> edges;
    // First unknown of a point; z runs fastest. With m = 20 and one unknown, (1, 2, 3) is (1 * 20
    // + 2) * 20 + 3 = 443.
    const auto point = [&](int x, int y, int z) { return ((x * m + y) * m + z) * unknowns; };
    const auto join = [&](int a, int b) {
        // Within a point i < j takes each pair once and no loop. Three unknowns give 3 edges
        // inside a point and 9 between two neighbours.
        for (int i = 0; i < unknowns; ++i)
            for (int j = 0; j < unknowns; ++j)
                if (a != b || i < j) edges.push_back({a + i, b + j});
    };
    for (int x = 0; x < m; ++x)
        for (int y = 0; y < m; ++y)
            for (int z = 0; z < m; ++z) {
                join(point(x, y, z), point(x, y, z));
                // Looking back only, each pair of neighbours is joined once, and the border needs
                // no other test than that for 0.
                if (x) join(point(x, y, z), point(x - 1, y, z));
                if (y) join(point(x, y, z), point(x, y - 1, z));
                if (z) join(point(x, y, z), point(x, y, z - 1));
            }
    return from_edges(m * m * m * unknowns, edges);
}

// An m by m grid, numbered row by row. With m = 3, vertex 3 starts a row and is joined to 0 only,
// while 4 is joined to 1 and 3.
inline Pattern square(int m)
{
    std::vector<std::pair<int, int>> edges;
    for (int v = 0; v < m * m; ++v) {
        if (v >= m) edges.push_back({v - m, v});
        if (v % m) edges.push_back({v - 1, v});
    }
    return from_edges(m * m, edges);
}

// Numbers run on from path to path, and the edge across each end is left out: two paths of length
// 3 get 0-1, 1-2, 3-4 and 4-5, but not 2-3.
inline Pattern paths(int count, int length)
{
    std::vector<std::pair<int, int>> edges;
    for (int i = 0; i + 1 < count * length; ++i)
        if ((i + 1) % length) edges.push_back({i, i + 1});
    return from_edges(count * length, edges);
}

// Vertex 0 is the neighbour of all others, which have no other: one very long list among many of
// length 1.
inline Pattern star(int n)
{
    std::vector<std::pair<int, int>> edges;
    for (int i = 1; i < n; ++i) edges.push_back({0, i});
    return from_edges(n, edges);
}

// j < i takes each pair once: 300 vertices have 44850 edges.
inline Pattern clique(int n)
{
    std::vector<std::pair<int, int>> edges;
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < i; ++j) edges.push_back({i, j});
    return from_edges(n, edges);
}

struct NamedGraph { const char* name; Pattern graph; };

inline std::vector<NamedGraph> every_kind_of_graph()
{
    return {
        {"nothing", from_edges(0, {})}, {"one", from_edges(1, {})}, {"two", from_edges(2, {{0, 1}})}, {"cube", cube(20)},
        {"three unknowns a point", cube(9, 3)}, {"path", paths(1, 1200)}, {"many paths", paths(3000, 5)}, {"star", star(5000)},
        {"clique", clique(300)}, {"no edges", from_edges(3000, {})},
    };
}

/// A permutation whose domains follow each other with nothing but separators between them.
inline void expect_valid(const Pattern& graph, const Ordering& ordering, int most_domains)
{
    // perm[k] is the vertex at place k. at() throws for a vertex outside the graph, and one that
    // occurs twice leaves another at -1.
    std::vector<int> position(graph.n, -1), domain(graph.n, -1);
    ASSERT_EQ(int(ordering.perm.size()), graph.n);
    for (int k = 0; k < graph.n; ++k) position.at(ordering.perm[k]) = k;
    ASSERT_EQ(std::count(position.begin(), position.end(), -1), 0) << "not a permutation";
    EXPECT_LE(int(ordering.domains.size()), most_domains);
    int last = -1;
    for (int d = 0; d < int(ordering.domains.size()); ++d) {
        // Both ends belong to the domain, and none is empty. Domains (0, 3) and (5, 8) leave place
        // 4 to a separator, whose vertex keeps -1.
        const auto [first, end] = ordering.domains[d];
        ASSERT_GT(first, last);
        ASSERT_GE(end, first);
        ASSERT_LT(end, graph.n);
        for (int k = first; k <= end; ++k) domain[ordering.perm[k]] = d;
        last = end;
    }
    for (int v = 0; v < graph.n; ++v)
        for (int e = graph.start[v]; e < graph.start[v + 1]; ++e) {
            // Domains may only meet through a separator, so an edge needs an end with -1 or both
            // ends in one domain.
            const int a = domain[v], b = domain[graph.index[e]];
            ASSERT_TRUE(a < 0 || b < 0 || a == b) << "an edge joins two domains";
        }
}

} // namespace vx::test
