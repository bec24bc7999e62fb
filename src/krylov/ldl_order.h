#pragma once

#include <cstdint>
#include <vector>

#include "sparse/entries.h"

namespace vx {

/// How the rows of a level are ordered and scaled. Matched rows stand side by side, so that they can form a pivot together. The others
/// are matched, too, where the diagonal is too weak to do without. Dissections are left to graphs on which minimum degree takes long:
/// incomplete factors are hardly ever better for them, and it takes a fraction of their time.
enum class LevelOrder { identity, dissection, minimum_degree, matched_dissection, matched_minimum_degree };

struct LevelRows {
    std::vector<int> order;             // row by position
    std::vector<double> scale;          // by row; empty: none
    std::int64_t filled = 0;            // entries of an exact factor in this order; 0: not known
    bool is_old = false;                // found for other values
};

/// In which order a level eliminates the rows of A, which is an upper triangle. near: on grids in space neighbours stay together.
template <class T> LevelRows find_order(const Entries<T>& A, LevelOrder kind, bool near, int threads);

// Of an exact factor of a symmetric matrix, in an order that avoids most fill and is found quickly.
std::int64_t foresee_entries(const Pattern& graph, int threads);
/// Nearly. Infinite where there are more than `most`, which is found out in less time.
double foresee_operations(const Pattern& graph, double most);

/// Whether hardly any row of A, an upper triangle, needs a partner: most without a diagonal entry have a neighbour that makes up for it. That has an
/// entry of its own and a lower degree, so that it is eliminated before.
template <class T> bool fills_diagonal(const Entries<T>& A);

/// Both triangles of A, scaled, with its rows in the order of elimination; columns ascend in no row.
template <class T> Sparse<T> arranged(const Entries<T>& A, const LevelRows& level);

} // namespace vx
