#pragma once

#include <vector>

#include "sparse/entries.h"

namespace vx {

/// How the rows of a level are ordered and scaled. Matched rows stand side by side, so that they can form a pivot together.
enum class LevelOrder { identity, dissection, minimum_degree, matched_dissection, matched_minimum_degree };

struct LevelRows {
    std::vector<int> order;             // row by position
    std::vector<double> scale;          // by row; empty: none
};

/// In which order a level eliminates the rows of A, which is an upper triangle.
template <class T> LevelRows find_order(const Entries<T>& A, LevelOrder kind, int threads);

/// Both triangles of A, scaled, with its rows in the order of elimination; columns ascend in no row.
template <class T> Sparse<T> arranged(const Entries<T>& A, const LevelRows& level);

} // namespace vx
