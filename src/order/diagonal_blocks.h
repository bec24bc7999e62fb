#pragma once

#include <span>
#include <vector>

#include "sparse/rows.h"

namespace vx {

/// Equations that all depend on each other form a block. Returns the block of each equation, by column, numbered so that no entry
/// stands above the diagonal blocks. row_of: the row that gives each column its diagonal entry; empty: every row stays.
std::vector<int> diagonal_blocks(Rows rows, std::span<const int> row_of);

/// Diagonal blocks in parts that can be solved one after the other, the last one first.
struct BlockParts {
    std::vector<int> start;         // the first equation of each part, and n
    std::vector<char> large;        // by block. A large one depends on later parts alone
};

/// Numbers blocks anew, so that each stands before all that it depends on.
BlockParts arrange_in_parts(const Rows& rows, std::span<const int> row_of, std::vector<int>& block);

} // namespace vx
