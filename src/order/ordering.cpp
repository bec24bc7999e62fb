#include "order/ordering.h"

#include <algorithm>
#include <cmath>

#include "base/buffer.h"
#include "base/error.h"
#include "order/approximate_degree.h"
#include "order/decomposition.h"
#include "order/dissection/dissect.h"
#include "order/groups.h"
#include "order/metis.h"
#include "order/minimum_degree.h"
#include "order/reduce.h"
#include "sparse/algebra.h"

namespace vx {

namespace {

/// Dense rows make a dissection by METIS slow.
double dense_for_metis(const Pattern& graph) { return std::max(longest_row(graph), 1) >= graph.n / 8 ? 20 : 0; }

/// Nested dissection, our own or that of METIS, with the caller's options for it.
Ordering dissect_reduced(const Pattern& graph, std::span<const int> weight, const OrderingOptions& options)
{
    const bool own = options.method == Plan::Method::dissection;
    const bool callers = !options.parallel && options.metis[0] != 0;
    const double dense = callers ? 0.1 * options.metis[6] : own ? 0 : dense_for_metis(graph);
    OrderingOptions ours = options;
    if (callers) ours.attempts = std::clamp(options.metis[7], 1, 100);
    return order_reduced(graph, weight, dense, [&](const Pattern& rest, std::span<const int> weights, bool merged) {
        return own ? dissect(rest, weights, ours, merged)
                   : dissect_with_metis(rest, weights, options.domains, metis_options(options.metis), merged);
    });
}

/// Minimum degree goes through a row as often as it eliminates one of its neighbours, on average at most as often as the longest
/// one has entries. Rows of more than `longest` entries wait for the end.
double steps_an_entry(const Pattern& graph, double longest)
{
    double steps = 0;
    for (int v = 0; v < graph.n; ++v) {
        const double degree = graph.start[v + 1] - graph.start[v];
        if (degree <= longest) steps += degree * degree;
    }
    return steps / std::max(graph.entries(), 1);
}

/// How long rows may be, `most` or less, that do not wait. Only a few shall: where nearly all are long, they are mostly equal and go at
/// once.
double longest_to_eliminate(const Pattern& graph, double most)
{
    constexpr double most_steps = 1500, largest_share = 0.05; // see bench/solve on matrices with some long rows
    if (longest_row(graph) <= most_steps) return most;
    while (steps_an_entry(graph, most) > most_steps) {
        int waiting = 0;
        for (int v = 0; v < graph.n; ++v) waiting += graph.start[v + 1] - graph.start[v] > most / 2;
        if (waiting > largest_share * graph.n) break;
        most /= 2;
    }
    return most;
}

/// Longer rows are set aside by approximate minimum degree.
double longest_for_amd(int n) { return std::max(16.0, 10 * std::sqrt(double(n))); }

Ordering eliminate_by_approximate_degree(const Pattern& graph, double most_operations)
{
    return approximate_minimum_degree(graph, longest_for_amd(graph.n), most_operations);
}

/// Networks with one or two unknowns a point need it for a small part of the graph only.
Ordering quick_minimum_degree(const Pattern& graph, double most_operations)
{
    const auto eliminate = [=](const Pattern& rest) { return eliminate_by_approximate_degree(rest, most_operations); };
    const auto order_thin = [=](const Pattern& thin) {
        const int longest = int(longest_for_amd(thin.n));           // the method sets longer rows aside: see bench/solve on boyd2
        return order_thinned(thin, longest, [=](const Pattern& rest, std::span<const int>, bool) { return eliminate(rest); });
    };
    if (is_thin(graph)) return order_thin(graph);
    if (graph.entries() > 8.0 * graph.n || !has_many_equal_vertices(graph)) return eliminate(graph);
    const Groups groups = equal_vertices(graph);
    const Pattern smaller = merged(graph, groups);
    if (!is_thin(smaller)) return eliminate(graph);
    const Ordering ordering = order_thin(smaller);
    Ordering result = expanded(ordering, groups);
    const double size = double(graph.n) / groups.count();
    result.operations = ordering.operations * size * size * size;
    return result;
}

Ordering exact_minimum_degree(const Pattern& graph, std::span<const int> weight)
{
    const double longest = longest_to_eliminate(graph, graph.n), average = double(graph.entries()) / std::max(graph.n, 1);
    const auto order_rest = [](const Pattern& rest, std::span<const int> weights, bool) {
        return Ordering{minimum_degree(rest, {}, weights).perm, {}, 0, {}, 2 * rest.bytes()};
    };
    return longest < graph.n ? order_reduced(graph, weight, longest / average, order_rest) : order_rest(graph, weight, false);
}

/// Minimum degree within the parts of a decomposition, then in the interface between them.
Ordering constrained_minimum_degree(const Pattern& graph, std::span<const int> weight, int parts)
{
    const Decomposition parted = decompose(graph, parts);
    std::vector<char> last(graph.n, 0);
    for (int k = parted.first.back(); k < graph.n; ++k) last[parted.perm[k]] = 1;
    return {minimum_degree(graph, {}, weight, last).perm, {}, 0, {}};
}

void collect_leaves(std::span<const Range> parts, std::size_t k, std::vector<Range>& found)
{
    if (k >= parts.size() || parts[k].last < parts[k].first) return;
    const std::size_t before = found.size();
    collect_leaves(parts, 2 * k + 1, found);
    collect_leaves(parts, 2 * k + 2, found);
    if (found.size() == before) found.push_back(parts[k]);
}

} // namespace

std::vector<Range> leaves(std::span<const Range> parts)
{
    std::vector<Range> found;
    collect_leaves(parts, 0, found);
    return found;
}

bool takes_long_by_minimum_degree(const Pattern& graph)
{
    constexpr double many_neighbours = 300;     // points that know all others around them: it takes a sixth more time and hardly ever wins
    return graph.entries() > many_neighbours * graph.n;
}

Ordering order(const Pattern& graph, std::span<const int> weight, const OrderingOptions& options)
{
    switch (options.method) {
    case Plan::Method::minimum_degree: return exact_minimum_degree(graph, weight);
    case Plan::Method::constrained_minimum_degree: return constrained_minimum_degree(graph, weight, options.domains);
    case Plan::Method::dissection:
    case Plan::Method::dissection_metis5: return dissect_reduced(graph, weight, options);
    case Plan::Method::amd: return quick_minimum_degree(graph, options.most_operations);
    }
    throw Failure(ErrorClass::ordering, int(options.method), "unknown ordering");
}

} // namespace vx
