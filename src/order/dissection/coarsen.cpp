#include "order/dissection/coarsen.h"

#include <algorithm>
#include <numeric>
#include <random>

namespace vx::dissection {

namespace {

/// The order in which vertices look for partners. It settles every tie.
std::vector<int> visiting_order(int n, int seed)
{
    std::vector<int> order(n);
    std::iota(order.begin(), order.end(), 0);
    if (seed != 0) {
        std::minstd_rand random(seed);
        for (int i = n - 1; i > 0; --i) std::swap(order[i], order[random() % unsigned(i + 1)]);
    }
    return order;
}

/// Pairs of vertices. Coarse vertices are numbered in the order in which they were paired.
struct Pairing {
    explicit Pairing(const Graph& graph) : mate(graph.n, -1), coarse(graph.n) {}

    void join(int v, int u)
    {
        coarse[v] = coarse[u] = int(first.size());
        first.push_back(v);
        mate[v] = u;
        mate[u] = v;
    }
    bool free(int v) const { return mate[v] < 0; }

    std::vector<int> mate, first, coarse;
};

/// With the first neighbour that is free.
Pairing pair_with_first(const Graph& g, int limit, int seed)
{
    Pairing pairs(g);
    for (const int v : visiting_order(g.n, seed)) {
        if (!pairs.free(v)) continue;
        int mate = v;
        for (const int u : g.neighbours(v))
            if (pairs.free(u) && g.weight[v] + g.weight[u] <= limit) {
                mate = u;
                break;
            }
        pairs.join(v, mate);
    }
    return pairs;
}

/// Vertices with few neighbours first, up to somewhat less than the average.
std::vector<int> by_degree(const Graph& g, int seed)
{
    const int most = g.n ? int(0.7 * (g.edges / g.n)) : 0;
    const auto key = [&](int v) { return std::min(g.start[v + 1] - g.start[v], most); };
    std::vector<int> place(most + 2, 0), order(g.n);
    for (int v = 0; v < g.n; ++v) ++place[key(v) + 1];
    std::partial_sum(place.begin(), place.end(), place.begin());
    for (const int v : visiting_order(g.n, seed)) order[place[key(v)]++] = v;
    return order;
}

/// Along the heaviest edge, vertices with few neighbours first. Isolated vertices take whoever comes last.
Pairing pair_with_heaviest(const Graph& g, int limit, int seed)
{
    Pairing pairs(g);
    const std::vector<int> order = by_degree(g, seed);
    int last = g.n - 1;
    for (int i = 0; i < g.n; ++i) {
        const int v = order[i];
        if (!pairs.free(v)) continue;
        int mate = v;
        if (g.isolated(v)) {
            while (last > i && (!pairs.free(order[last]) || g.isolated(order[last]))) --last;
            if (last > i) mate = order[last];
        } else {
            int heaviest = 0;
            for (int e = g.start[v]; e < g.start[v + 1]; ++e) {
                const int u = g.neighbour[e];
                if (g.edge_weight[e] > heaviest && pairs.free(u) && g.weight[v] + g.weight[u] <= limit) {
                    heaviest = g.edge_weight[e];
                    mate = u;
                }
            }
        }
        pairs.join(v, mate);
    }
    return pairs;
}

Graph contract(const Graph& g, const Pairing& pairs, std::vector<int>& marker)
{
    Graph c(int(pairs.first.size()), g.edges);
    if (int(marker.size()) < c.n) marker.resize(c.n, -1);
    int used = 0;
    for (int q = 0; q < c.n; ++q) {
        const int begin = used;
        int weight = 0, strength = 0;
        const auto absorb = [&](int v) {
            weight += g.weight[v];
            strength += g.strength[v];
            for (int e = g.start[v]; e < g.start[v + 1]; ++e) {
                const int other = pairs.coarse[g.neighbour[e]];
                if (other == q) {
                    strength -= g.edge_weight[e];
                } else if (marker[other] < 0) {
                    marker[other] = used;
                    c.neighbour[used] = other;
                    c.edge_weight[used++] = g.edge_weight[e];
                } else {
                    c.edge_weight[marker[other]] += g.edge_weight[e];
                }
            }
        };
        const int v = pairs.first[q], u = pairs.mate[v];
        absorb(v);
        if (u != v) absorb(u);
        for (int e = begin; e < used; ++e) marker[c.neighbour[e]] = -1;
        c.weight[q] = weight;
        c.strength[q] = strength;
        c.start[q + 1] = used;
    }
    c.edges = used;
    return c;
}

} // namespace

std::vector<Level> coarsen(const Graph& graph, int target, int limit, int seed, std::vector<int>& marker)
{
    std::vector<Level> levels;
    for (const Graph* fine = &graph;;) {
        Pairing pairs = levels.empty() ? pair_with_first(*fine, limit, seed) : pair_with_heaviest(*fine, limit, seed);
        Graph coarse = contract(*fine, pairs, marker);
        const bool stuck = coarse.n >= 0.9 * fine->n || coarse.edges <= coarse.n / 2;
        levels.push_back({std::move(coarse), std::move(pairs.coarse)});
        fine = &levels.back().graph;
        if (stuck || fine->n <= target) return levels;
    }
}

} // namespace vx::dissection
