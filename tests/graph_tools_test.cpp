// Graphs, orderings by levels and elimination trees, on arrays numbered from 1.

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <vector>

#include "vextral_services.h"

using Indices = std::vector<int>;

namespace {

/// The graph of a matrix that is given by its upper triangle.
struct Graph {
    int n;
    // Both arrays count from 1: the neighbours of vertex v stand in adjncy[xadj[v - 1] - 1] up to
    // adjncy[xadj[v] - 2]. With xadj = 1 2 3 5, vertex 3 owns the third and the fourth entry.
    Indices xadj, adjncy;

    // An entry off the diagonal gives two neighbours and one on the diagonal none, so twice the
    // length of ja is room enough. n has to be declared first, as the size of xadj is taken from
    // it.
    Graph(const Indices& ia, const Indices& ja) : n(int(ia.size()) - 1), xadj(n + 1), adjncy(2 * ja.size())
    {
        const int triangle = 1, unused = 0;
        ladj_mod_vextral_(&n, &unused, &unused, &unused, ia.data(), ja.data(), &unused, xadj.data(), adjncy.data(), nullptr,
                          &triangle);
        adjncy.resize(xadj[n] - 1);
    }
};

// Vertices are numbered row by row. Vertex i stores itself, the one to its right unless its row
// ends there, and the one below: grid(2, 2) gives ia = 1 4 6 8 9 and ja = 1 2 3 2 4 3 4 4.
Graph grid(int width, int height)
{
    Indices ia = {1}, ja;
    for (int i = 1; i <= width * height; ++i) {
        ja.push_back(i);
        if (i % width != 0) ja.push_back(i + 1);
        if (i + width <= width * height) ja.push_back(i + width);
        ia.push_back(int(ja.size()) + 1);
    }
    return {ia, ja};
}

bool is_permutation(const Indices& p)
{
    Indices sorted = p, all(p.size());
    std::sort(sorted.begin(), sorted.end());
    std::iota(all.begin(), all.end(), 1);
    return sorted == all;
}

int bandwidth(const Graph& g, const Indices& perm)
{
    // perm lists the vertices by place and position turns that round, with slot 0 unused. The
    // values of perm serve as indices unchecked, so they must lie in 1 to n.
    Indices position(g.n + 1);
    for (int k = 0; k < g.n; ++k) position[perm[k]] = k;
    int widest = 0;
    for (int v = 1; v <= g.n; ++v)
        for (int k = g.xadj[v - 1]; k < g.xadj[v]; ++k)
            widest = std::max(widest, std::abs(position[v] - position[g.adjncy[k - 1]]));
    return widest;
}

} // namespace

TEST(GraphTools, GraphOfAMatrix)
{
    const Graph triangle({1, 3, 5, 6}, {1, 3, 2, 3, 3});
    EXPECT_EQ(triangle.xadj, (Indices{1, 2, 3, 5}));
    EXPECT_EQ(triangle.adjncy, (Indices{3, 3, 1, 2}));

    // Rows 2 and 1 of A exchanged: B = [1 1; 1 0]
    const int n = 2, unused = 0;
    const Indices ia = {1, 2, 4}, ja = {1, 1, 2}, rowperm = {2, 1};
    Indices xadj(3), adjncy(4);
    int count = 0;
    ladjun_vextral_(&n, &unused, &unused, &unused, ia.data(), ja.data(), rowperm.data(), &count, xadj.data(), adjncy.data(),
                    nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(xadj, (Indices{1, 2, 3}));
    EXPECT_EQ(Indices(adjncy.begin(), adjncy.begin() + 2), (Indices{2, 1}));
}

TEST(GraphTools, LevelOrderings)
{
    // The bandwidths are upper limits. The last graph is 1-2-3 and 4-5 with no edge between, so an
    // ordering has to start afresh in the second part.
    struct { const char* name; Graph graph; int bandwidth; } cases[] = {
        {"isolated vertices", {{1, 2, 3, 4}, {1, 2, 3}}, 0},
        {"path", grid(9, 1), 1},
        {"grid", grid(5, 30), 6},
        {"two paths", {{1, 3, 5, 6, 8, 9}, {1, 2, 2, 3, 3, 4, 5, 5}}, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Graph& g = c.graph;
        Indices perm(g.n), mask(g.n), levels(g.n + 1), vertices(g.n);
        genrcmvextral_(&g.n, g.xadj.data(), g.adjncy.data(), perm.data(), mask.data(), levels.data());
        EXPECT_TRUE(is_permutation(perm));
        EXPECT_LE(bandwidth(g, perm), c.bandwidth);
        genndvextral_(&g.n, g.xadj.data(), g.adjncy.data(), mask.data(), perm.data(), levels.data(), vertices.data());
        EXPECT_TRUE(is_permutation(perm));
    }
    // The separator of a path is its middle, which is numbered last.
    const Graph path = grid(7, 1);
    Indices perm(7), mask(7), levels(8), vertices(7);
    genndvextral_(&path.n, path.xadj.data(), path.adjncy.data(), mask.data(), perm.data(), levels.data(), vertices.data());
    EXPECT_EQ(perm.back(), 4);

    std::fill(mask.begin(), mask.end(), 1);
    // The search starts in the middle, from where there are four levels, and has to move to an
    // end, from where each of the seven vertices is a level of its own.
    int root = 4, count = 0;
    fnrootvextral_(&root, path.xadj.data(), path.adjncy.data(), mask.data(), &count, levels.data(), vertices.data());
    EXPECT_EQ(root, 1);
    EXPECT_EQ(count, 7);
    EXPECT_EQ(levels, (Indices{1, 2, 3, 4, 5, 6, 7, 8}));
}

TEST(GraphTools, EliminationTree)
{
    //   5       7        parent = 3 3 5 5 0 7 0
    //  3 4      6
    // 1 2
    const int n = 7;
    const Indices parent = {3, 3, 5, 5, 0, 7, 0};
    Indices son(n), brother(n), work(n), position(n), moved = parent;
    betee_vextral_(&n, parent.data(), son.data(), brother.data());
    EXPECT_EQ(son, (Indices{0, 0, 1, 0, 3, 0, 6}));
    // Roots are linked as brothers too: 7 points to 5, so a walk from the last vertex reaches both
    // trees.
    EXPECT_EQ(brother, (Indices{2, 0, 4, 0, 0, 0, 5}));
    int height = -1;
    treeht_vextral_(&n, parent.data(), &height, work.data());
    // The height counts edges, here those from 1 over 3 to 5.
    EXPECT_EQ(height, 2);
    etst_vextral_(&n, son.data(), brother.data(), position.data(), moved.data(), work.data());
    EXPECT_EQ(position, (Indices{3, 4, 5, 6, 7, 1, 2}));
    // This is the parent array in the new numbers: vertex 1 has become 3 and its parent 3 has
    // become 5, hence the third entry is 5.
    EXPECT_EQ(moved, (Indices{2, 0, 5, 5, 7, 7, 0}));

    Indices first(n + 1), sons(n), roots(n), count(n);
    int root_count = 0;
    son_vextral_(&n, parent.data(), first.data(), sons.data(), roots.data(), count.data(), &root_count);
    // The sons of 3 are entries 1 and 2 of sons, those of 5 entries 3 and 4. The last pointer, 6,
    // is where the two roots follow.
    EXPECT_EQ(first, (Indices{1, 1, 1, 3, 3, 5, 5, 6}));
    EXPECT_EQ(sons, (Indices{2, 1, 4, 3, 6, 7, 5}));
    EXPECT_EQ(count, (Indices{0, 0, 2, 0, 2, 0, 1}));
    EXPECT_EQ(root_count, 2);
}

TEST(GraphTools, ReachedColumnsAndTheTreeAgree)
{
    const Graph g = grid(6, 6);
    Indices perm(g.n), mask(g.n), levels(g.n + 1), vertices(g.n), invp(g.n);
    genndvextral_(&g.n, g.xadj.data(), g.adjncy.data(), mask.data(), perm.data(), levels.data(), vertices.data());
    for (int k = 0; k < g.n; ++k) invp[perm[k] - 1] = k + 1;
    Indices position(g.n), parent(g.n), ancestor(g.n), marker(g.n), stack(g.n), list(g.n);
    const int unused = 0;
    etee2_vextral_(&g.n, &unused, &unused, &unused, g.xadj.data(), g.adjncy.data(), perm.data(), invp.data(), position.data(),
                   parent.data(), ancestor.data());
    for (int column = 1; column <= g.n; ++column) {
        // Tags grow by two from column to column, and bound stays below the next tag (2 and 3,
        // then 4 and 5), so marks of earlier columns are told apart without clearing marker.
        const int tag = 2 * column, bound = tag + 1;
        int count = 0;
        reachp_vextral_(&column, g.xadj.data(), g.adjncy.data(), perm.data(), invp.data(), marker.data(), &tag, stack.data(),
                        &bound, &count, list.data());
        // The parent of a column is the row of the first entry below its diagonal in the factor. A
        // root reaches nothing and gets 0.
        const int smallest = count == 0 ? 0 : *std::min_element(list.begin(), list.begin() + count);
        EXPECT_EQ(parent[column - 1], smallest) << "column " << column;
    }
}
