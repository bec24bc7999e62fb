#pragma once

#include <array>
#include <vector>

#include "order/dissection/edge_bisection.h"
#include "order/dissection/gain_queue.h"
#include "order/dissection/graph.h"

namespace vx::dissection {

/// Two halves of a graph without an edge between them, and the separator. Meant to be kept and used again.
class NodeSeparator {
public:
    static constexpr int separator = 2;

    /// The vertices at the boundary of a cut become the separator.
    void take(const Graph& graph, const EdgeBisection& cut);
    /// From the graph that this separator was made for to the next finer one. vertex_of: see Level.
    void project(const Graph& finer, const std::vector<int>& vertex_of);

    void balance(float imbalance);
    /// Moves vertices out of the separator, to one half at a time, as long as it gets lighter.
    void refine_one_sided(float imbalance, bool merged, int passes);
    /// The same with the better half for each vertex; costs more.
    void refine_two_sided(float imbalance, bool merged, int passes);

    int weight() const { return weight_[separator]; }
    std::vector<int> take_sides() { return std::move(side_); }

private:
    /// What one pass did, so that it can be taken back.
    struct Journal {
        std::vector<int> moved, first, entered;         // entered[first[i]] ..: drawn into the separator by move i
        void clear() { moved.clear(), entered.clear(), first.assign(1, 0); }
        int size() const { return int(moved.size()); }
    };
    /// The lightest separator of a pass.
    struct Best { int weight, difference, moves; };

    void measure();
    void enter(int v);
    void move(int v, int to);
    void undo(int move);
    void undo_after(int moves);
    bool note(Best& best, int most_in_vain);
    void prepare_queues();
    int better_side(int heaviest, int preferred) const;

    /// By how much the separator gets lighter when v moves to this side.
    int gain(int v, int to) const { return graph_->weight[v] - toward_[v][1 - to]; }
    int difference() const { return std::abs(weight_[0] - weight_[1]); }
    int heaviest_half(float imbalance) const { return int(imbalance * (weight_[0] + weight_[1] + weight_[2]) * 0.5); }
    int most_in_vain(bool merged) const { return merged ? std::min(5 * list_.size(), 400) : std::min(2 * list_.size(), 300); }

    const Graph* graph_ = nullptr;
    std::array<int, 3> weight_{};
    std::vector<int> side_, finer_side_;
    std::vector<std::array<int, 2>> toward_;            // of separator vertices: weight of their neighbours in either half
    VertexList list_;
    std::array<GainQueue, 2> queue_;
    std::array<bool, 2> queueing_{};                    // which queues take part in the present pass
    std::vector<char> barred_;                          // moved in this pass: may not be queued again
    Journal journal_;
};

} // namespace vx::dissection
