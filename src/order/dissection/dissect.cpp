#include "order/dissection/dissect.h"

#include <algorithm>
#include <bit>
#include <memory>

#include "base/error.h"
#include "base/threads.h"
#include "order/dissection/coarsen.h"
#include "order/dissection/node_separator.h"
#include "order/minimum_degree.h"
#include "sparse/permutation.h"

namespace vx {

namespace dissection {
namespace {

constexpr int small_part = 200;         // ordered by minimum degree
constexpr int own_task = 2000;          // larger parts may go to another thread
constexpr int most_tries = 4;

/// What a thread needs for one bisection, kept for the next one.
struct Workspace {
    std::vector<int> marker, number;
    EdgeBisection cut;
    NodeSeparator separator;
};

struct Bisection {
    std::vector<int> side;              // by vertex: one of the halves, or the separator between them
    int separator_weight;
};

class Dissection {
public:
    Dissection(int n, int domains, const OrderingOptions& options, int threads, bool merged)
        : tries_(std::clamp(options.tries, 1, most_tries)), imbalance_(options.imbalance), merged_(merged), position_(n),
          parts_(2 * domains - 1, Range{0, -1}), workspace_(threads)
    {
    }

    /// Orders a part so that it ends before position `end`. k: its number among the recorded parts; those inside a leaf domain
    /// have none, that is any number above.
    void order(Graph part, int end, std::size_t k);

    Ordering result() const;

    FirstFailure failure;

private:
    Bisection bisect(const Graph& part);
    Bisection bisect_once(const Graph& part, int seed);
    std::array<Graph, 2> split(const Graph& part, const std::vector<int>& sides);
    void order_directly(const Graph& part, int end);

    int tries_;
    float imbalance_;
    bool merged_;
    std::vector<int> position_;         // by vertex
    std::vector<Range> parts_;          // see Ordering
    std::vector<Workspace> workspace_;  // by thread; never in use while its thread may take another task
};

/// The lightest separator of several tries, which other threads may help with. The first try has an advantage: on regular graphs it
/// cuts along the grid, which pays later.
Bisection Dissection::bisect(const Graph& part)
{
    std::array<Bisection, most_tries> found;
    #pragma omp taskgroup
    {
        for (int t = 1; t < tries_; ++t) {
            #pragma omp task shared(found, part) if (part.n > own_task)
            failure.run(0, [&] { found[t] = bisect_once(part, t); });
        }
        failure.run(0, [&] { found[0] = bisect_once(part, 0); });
    }
    int best = 0;
    for (int t = 1; t < tries_; ++t)
        if (found[t].separator_weight < (best == 0 ? 0.95 : 1.0) * found[best].separator_weight) best = t;
    return std::move(found[best]);
}

Bisection Dissection::bisect_once(const Graph& part, int seed)
{
    Workspace& work = workspace_[omp_get_thread_num()];
    const int target = std::clamp(part.n / 8, 40, 100);
    const std::vector<Level> levels = coarsen(part, target, int(1.5 * int(part.total_weight() / target)), seed, work.marker);
    NodeSeparator& separator = work.separator;
    work.cut.make(levels.back().graph, imbalance_);
    separator.take(levels.back().graph, work.cut);
    separator.refine_two_sided(imbalance_, merged_, 8);
    for (int level = int(levels.size()) - 1; level >= -1; --level) {
        if (level < int(levels.size()) - 1) separator.project(level < 0 ? part : levels[level].graph, levels[level + 1].vertex_of);
        separator.balance(imbalance_);
        separator.refine_one_sided(imbalance_, merged_, 8);
    }
    return {separator.take_sides(), separator.weight()};
}

std::array<Graph, 2> Dissection::split(const Graph& part, const std::vector<int>& sides)
{
    std::vector<int>& number = workspace_[omp_get_thread_num()].number;
    std::array<int, 3> vertices{}, edges{};
    number.resize(part.n);
    for (int v = 0; v < part.n; ++v) {
        const int side = sides[v];
        number[v] = vertices[side]++;
        edges[side] += part.start[v + 1] - part.start[v];
    }
    std::array<Graph, 2> halves{Graph(vertices[0], edges[0]), Graph(vertices[1], edges[1])};
    for (int v = 0; v < part.n; ++v) {
        const int side = sides[v];
        if (side == NodeSeparator::separator) continue;
        Graph& half = halves[side];
        const int own = number[v], begin = half.edges;
        for (const int u : part.neighbours(v))
            if (sides[u] == side) half.neighbour[half.edges++] = number[u];
        std::fill(half.edge_weight + begin, half.edge_weight + half.edges, 1);
        half.start[own + 1] = half.edges;
        half.weight[own] = part.weight[v];
        half.strength[own] = half.edges - begin;
        half.label[own] = part.label[v];
    }
    return halves;
}

void Dissection::order_directly(const Graph& part, int end)
{
    const int first = end - part.n;
    const Rows edges{part.n, part.start, part.neighbour, 0};
    const MinimumDegreeRules rules{.tolerance = 1, .tips_first = true};
    const std::vector<int> perm = minimum_degree(edges, rules, {part.weight, std::size_t(part.n)}).perm;
    for (int k = 0; k < part.n; ++k) position_[part.label[perm[k]]] = first + k;
}

void Dissection::order(Graph part, int end, std::size_t k)
{
    if (failure.happened() || part.n == 0) return;
    keep_spare_memory();
    if (k < parts_.size()) parts_[k] = {end - part.n, end - 1};
    else k = parts_.size();
    if (part.n <= small_part || part.edges == 0) return order_directly(part, end);

    std::array<Graph, 2> halves;
    {
        const Bisection bisection = bisect(part);
        if (failure.happened()) return;
        for (int v = 0; v < part.n; ++v)
            if (bisection.side[v] == NodeSeparator::separator) position_[part.label[v]] = --end;
        halves = split(part, bisection.side);
        part = {};
    }
    const int middle = end - halves[1].n;
    if (halves[1].n > own_task) {
        Graph* const other = new Graph(std::move(halves[1]));       // the task's from now on
        #pragma omp task firstprivate(other)
        failure.run(-end, [&] { order(std::move(*std::unique_ptr<Graph>(other)), end, 2 * k + 2); });
    } else {
        order(std::move(halves[1]), end, 2 * k + 2);
    }
    order(std::move(halves[0]), middle, 2 * k + 1);
}

Ordering Dissection::result() const
{
    Ordering ordering;
    ordering.perm.resize(position_.size());
    invert(position_, ordering.perm.data());
    ordering.domains = leaves(parts_);
    ordering.parts = parts_;
    return ordering;
}

Graph whole(const Pattern& pattern, std::span<const int> weight)
{
    Graph graph(pattern.n, pattern.entries());
    graph.edges = pattern.entries();
    std::copy(pattern.start.begin(), pattern.start.end(), graph.start);
    std::copy(pattern.index.begin(), pattern.index.end(), graph.neighbour);
    std::fill_n(graph.edge_weight, graph.edges, 1);
    for (int v = 0; v < graph.n; ++v) {
        graph.weight[v] = weight.empty() ? 1 : weight[v];
        graph.strength[v] = graph.start[v + 1] - graph.start[v];
        graph.label[v] = v;
    }
    return graph;
}

} // namespace
} // namespace dissection

Ordering dissect(const Pattern& graph, std::span<const int> weight, const OrderingOptions& options, bool merged)
{
    using namespace dissection;
    const int domains = int(std::bit_ceil(unsigned(std::clamp(options.domains, 1, 128))));
    const int threads = graph.n > 2 * own_task ? team_size(options.threads) : 1;
    Dissection dissection(graph.n, domains, options, threads, merged);
    #pragma omp parallel num_threads(ready(threads))
    #pragma omp single
    dissection.failure.run(0, [&] { dissection.order(whole(graph, weight), graph.n, 0); });
    dissection.failure.rethrow();
    return dissection.result();
}

} // namespace vx
