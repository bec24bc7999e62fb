#pragma once

#include "sparse/rows.h"

namespace vx {

/// A graph of which only the vertices with open[v] != 0 count. The functions below find the component of a vertex, write its
/// vertices one after the other and return how many there are or, where levels are found, the number of these: level k then lies
/// at level_start[k] .. level_start[k+1]-1. All arrays belong to the caller and are long enough for every vertex of the graph.
struct OpenGraph {
    Rows edges;             // without loops
    int* open;

    template <class Visit> void for_each_neighbour(int v, Visit&& visit) const
    {
        for (int k = edges.first(v); k < edges.end(v); ++k)
            if (open[edges.column(k)]) visit(edges.column(k));
    }
    int degree(int v) const;
};

/// Level k holds the vertices at distance k from the root.
int find_levels(const OpenGraph& graph, int root, int* level_start, int* vertices);

/// Moves the root to a vertex that is nearly as far from others as any, and finds its levels.
int find_far_root(const OpenGraph& graph, int& root, int* level_start, int* vertices);

/// The degrees of the root's component, each at its vertex.
int find_degrees(const OpenGraph& graph, int root, int* degree, int* vertices);

/// Reverse Cuthill–McKee order of the root's component, which is closed by it. Leaves the degrees behind.
int reverse_cuthill_mckee(const OpenGraph& graph, int root, int* degree, int* order);

/// The reverse Cuthill–McKee order of a whole graph, component by component. open and level_start are work space, the latter with one place
/// more than the graph has vertices.
void reverse_cuthill_mckee(const Rows& edges, int* order, int* open, int* level_start);

/// A separator of the root's component, which is closed by it: the part of a middle level that touches the next one, or all of a
/// component with fewer than three levels.
int find_level_separator(const OpenGraph& graph, int root, int* separator, int* level_start, int* vertices);

} // namespace vx
