#include "order/dissection/node_separator.h"

#include <algorithm>

namespace vx::dissection {

void NodeSeparator::take(const Graph& graph, const EdgeBisection& cut)
{
    graph_ = &graph;
    side_.resize(graph.n);
    for (int v = 0; v < graph.n; ++v) side_[v] = cut.boundary().contains(v) && !graph.isolated(v) ? separator : cut.side(v);
    measure();
}

void NodeSeparator::project(const Graph& finer, const std::vector<int>& vertex_of)
{
    finer_side_.resize(finer.n);
    for (int v = 0; v < finer.n; ++v) finer_side_[v] = side_[vertex_of[v]];
    std::swap(side_, finer_side_);
    graph_ = &finer;
    measure();
}

void NodeSeparator::measure()
{
    const Graph& g = *graph_;
    weight_ = {0, 0, 0};
    list_.reset(g.n);
    if (int(toward_.size()) < g.n) toward_.resize(g.n), barred_.resize(g.n, 0);
    for (int v = 0; v < g.n; ++v) {
        weight_[side_[v]] += g.weight[v];
        if (side_[v] == separator) enter(v);
    }
}

/// v stands in the separator from now on.
void NodeSeparator::enter(int v)
{
    const Graph& g = *graph_;
    list_.add(v);
    std::array<int, 3> sum{};
    for (const int u : g.neighbours(v)) sum[side_[u]] += g.weight[u];
    toward_[v] = {sum[0], sum[1]};
}

/// Puts a separator vertex into one half. Its neighbours in the other half enter the separator.
void NodeSeparator::move(int v, int to)
{
    const Graph& g = *graph_;
    const int other = 1 - to;
    list_.remove(v);
    side_[v] = to;
    weight_[separator] -= g.weight[v];
    weight_[to] += g.weight[v];
    for (const int k : g.neighbours(v)) {
        if (side_[k] == separator) {
            const int before = gain(k, other);
            toward_[k][to] += g.weight[v];
            if (queueing_[other] && queue_[other].contains(k)) queue_[other].update(k, before, gain(k, other));
        } else if (side_[k] == other) {
            side_[k] = separator;
            weight_[other] -= g.weight[k];
            weight_[separator] += g.weight[k];
            for (const int u : g.neighbours(k))
                if (side_[u] == separator) {
                    const int before = gain(u, to);
                    toward_[u][other] -= g.weight[k];
                    if (queue_[to].contains(u)) queue_[to].update(u, before, gain(u, to));
                }
            enter(k);
            journal_.entered.push_back(k);
            if (!barred_[k]) queue_[to].insert(k, gain(k, to));
        }
    }
    journal_.moved.push_back(v);
    journal_.first.push_back(int(journal_.entered.size()));
}

void NodeSeparator::undo(int move)
{
    const Graph& g = *graph_;
    const int v = journal_.moved[move], from = side_[v], other = 1 - from;
    side_[v] = separator;
    weight_[from] -= g.weight[v];
    weight_[separator] += g.weight[v];
    enter(v);
    for (const int k : g.neighbours(v))
        if (side_[k] == separator) toward_[k][from] -= g.weight[v];
    for (int i = journal_.first[move]; i < journal_.first[move + 1]; ++i) {
        const int k = journal_.entered[i];
        side_[k] = other;
        list_.remove(k);
        weight_[separator] -= g.weight[k];
        weight_[other] += g.weight[k];
        for (const int u : g.neighbours(k))
            if (side_[u] == separator) toward_[u][other] += g.weight[k];
    }
}

void NodeSeparator::undo_after(int moves)
{
    for (int i = journal_.size(); i-- > moves;) undo(i);
}

/// Looks at the separator after a move. False: it was in vain for too long.
bool NodeSeparator::note(Best& best, int most_in_vain)
{
    if (weight_[separator] < best.weight || (weight_[separator] == best.weight && difference() < best.difference)) {
        best = {weight_[separator], difference(), journal_.size()};
        return true;
    }
    return journal_.size() - best.moves <= most_in_vain;
}

void NodeSeparator::prepare_queues()
{
    const Graph& g = *graph_;
    int largest = 0;
    for (int v = 0; v < g.n; ++v) {
        int sum = 0;
        for (const int u : g.neighbours(v)) sum += g.weight[u];
        largest = std::max({largest, sum, g.weight[v]});
    }
    for (GainQueue& queue : queue_) queue.prepare(g.n, largest);
}

void NodeSeparator::balance(float imbalance)
{
    const Graph& g = *graph_;
    const int halves = weight_[0] + weight_[1];
    if (difference() < int((imbalance - 1.0) * halves) || difference() < 3 * (halves + weight_[separator]) / g.n) return;
    const int to = weight_[0] < weight_[1] ? 0 : 1, other = 1 - to;
    prepare_queues();
    queueing_ = {to == 0, to == 1};
    journal_.clear();
    for (int i = 0; i < list_.size(); ++i) queue_[to].insert(list_[i], gain(list_[i], to));
    for (int v; weight_[to] <= weight_[other] && (v = queue_[to].pop()) >= 0;)
        if (weight_[other] - toward_[v][other] >= (weight_[0] + weight_[1]) / 2) move(v, to);
    queue_[to].clear();
}

void NodeSeparator::refine_one_sided(float imbalance, bool merged, int passes)
{
    prepare_queues();
    const int heaviest = heaviest_half(imbalance);
    int to = weight_[0] < weight_[1] ? 0 : 1;
    for (int pass = 0; pass < passes; ++pass, to = 1 - to) {
        const int first_weight = weight_[separator], vain = most_in_vain(merged);
        Best best{first_weight, difference(), 0};
        queueing_ = {to == 0, to == 1};
        journal_.clear();
        for (int i = 0; i < list_.size(); ++i) queue_[to].insert(list_[i], gain(list_[i], to));
        for (int v; (v = queue_[to].pop()) >= 0 && weight_[to] + graph_->weight[v] <= heaviest;) {
            move(v, to);
            if (!note(best, vain)) break;
        }
        queue_[to].clear();
        undo_after(best.moves);
        if (pass % 2 == 1 && (best.moves == 0 || best.weight >= first_weight)) return;
    }
}

/// The half that the next vertex goes to; -1: none has room.
int NodeSeparator::better_side(int heaviest, int preferred) const
{
    const int v[2] = {queue_[0].top(), queue_[1].top()};
    const auto fits = [&](int to) { return weight_[to] + graph_->weight[v[to]] <= heaviest; };
    if (v[0] >= 0 && v[1] >= 0) {
        const int gains[2] = {gain(v[0], 0), gain(v[1], 1)};
        const int to = gains[0] > gains[1] ? 0 : gains[0] < gains[1] ? 1 : preferred;
        return fits(to) ? to : 1 - to;
    }
    for (const int to : {0, 1})
        if (v[to] >= 0 && fits(to)) return to;
    return -1;
}

void NodeSeparator::refine_two_sided(float imbalance, bool merged, int passes)
{
    prepare_queues();
    queueing_ = {true, true};
    const int heaviest = heaviest_half(imbalance);
    for (int pass = 0; pass < passes; ++pass) {
        const int first_weight = weight_[separator], vain = most_in_vain(merged);
        Best best{first_weight, difference(), 0};
        journal_.clear();
        for (int i = 0; i < list_.size(); ++i)
            for (const int to : {0, 1}) queue_[to].insert(list_[i], gain(list_[i], to));
        for (int to; journal_.size() < graph_->n && (to = better_side(heaviest, pass % 2)) >= 0;) {
            const int v = queue_[to].pop();
            if (queue_[1 - to].contains(v)) queue_[1 - to].remove(v, gain(v, 1 - to));
            barred_[v] = 1;
            move(v, to);
            if (!note(best, vain)) break;
        }
        for (GainQueue& queue : queue_) queue.clear();
        for (const int v : journal_.moved) barred_[v] = 0;
        undo_after(best.moves);
        if (best.moves == 0 || best.weight >= first_weight) return;
    }
}

} // namespace vx::dissection
