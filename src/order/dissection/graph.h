#pragma once

#include <span>
#include <vector>

#include "base/buffer.h"

namespace vx::dissection {

/// A weighted graph in one block of memory. Every edge stands in the lists of both its ends.
struct Graph {
    Graph() = default;
    Graph(int vertices, int most_edges);

    int n = 0;
    int edges = 0;                  // length of all lists together
    int* start = nullptr;           // n+1
    int* weight = nullptr;          // of a vertex: how many vertices of the original graph it stands for
    int* strength = nullptr;        // sum of the weights of its edges
    int* label = nullptr;           // its number in the original graph; finest level only
    int* neighbour = nullptr;
    int* edge_weight = nullptr;

    std::span<const int> neighbours(int v) const { return {neighbour + start[v], std::size_t(start[v + 1] - start[v])}; }
    bool isolated(int v) const { return start[v] == start[v + 1]; }
    long total_weight() const;

private:
    Buffer<int> memory_;
};

inline Graph::Graph(int vertices, int most_edges) : n(vertices), memory_(4 * std::size_t(vertices) + 1 + 2 * std::size_t(most_edges))
{
    start = memory_.data();
    weight = start + n + 1;
    strength = weight + n;
    label = strength + n;
    neighbour = label + n;
    edge_weight = neighbour + most_edges;
    start[0] = 0;
}

inline long Graph::total_weight() const
{
    long sum = 0;
    for (int v = 0; v < n; ++v) sum += weight[v];
    return sum;
}

/// Some vertices of a graph, in order of arrival, except that the last one fills every gap.
class VertexList {
public:
    void reset(int vertices)
    {
        if (int(place_.size()) < vertices) place_.resize(vertices, -1), item_.resize(vertices);
        for (int i = 0; i < size_; ++i) place_[item_[i]] = -1;
        size_ = 0;
    }
    bool contains(int v) const { return place_[v] >= 0; }
    void add(int v)
    {
        place_[v] = size_;
        item_[size_++] = v;
    }
    void remove(int v)
    {
        const int last = item_[--size_];
        item_[place_[v]] = last;
        place_[last] = place_[v];
        place_[v] = -1;
    }
    int size() const { return size_; }
    int operator[](int i) const { return item_[i]; }

private:
    std::vector<int> place_, item_;
    int size_ = 0;
};

} // namespace vx::dissection
