#pragma once

#include <span>
#include <vector>

#include "sparse/rows.h"

namespace vx {

/// Rows of a square matrix in two groups, as multilevel methods split them.
struct Split {
    std::vector<int> position;          // by row; the first group comes first
    int first = 0;                      // how many rows it has
};

/// Goes through the rows in some order, index order when it is empty, and takes a row into the first group unless one that was
/// taken has an entry in its column. Both groups keep index order.
Split independent_set(const Rows& rows, std::span<const int> order = {});

/// Such a set of blocks of up to `most` rows, which grow around their first row along entries of the matrix. Rows that a finished
/// block has entries for are out of the set. Of a matrix with a symmetric pattern no two blocks are joined.
Split independent_blocks(const Rows& rows, int most);

} // namespace vx
