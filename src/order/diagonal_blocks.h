#pragma once

#include <span>
#include <vector>

#include "sparse/rows.h"

namespace vx {

/// Equations that all depend on each other form a block.
struct DiagonalBlocks {
    std::vector<int> of;            // by equation, which is that of its column
    std::vector<int> size;          // how many equations each has
};

/// Numbers blocks so that no entry stands above them. row_of: the row that gives each column its diagonal entry; empty: every row stays.
DiagonalBlocks diagonal_blocks(Rows rows, std::span<const int> row_of);

/// Whether a part of the entries has no mirror image, as far as some of them tell, or a diagonal entry is missing. Where both are there nearly no
/// blocks depend on others. row_of: as in diagonal_blocks(), which finds the same blocks for each of them that fills the diagonal.
bool has_one_way_entries(const Rows& rows, std::span<const int> row_of);

/// Empty unless many equations are outside the largest block.
DiagonalBlocks separable_blocks(const Rows& rows, std::span<const int> row_of);

/// Diagonal blocks in parts that can be solved one after the other, the last one first.
struct BlockParts {
    std::vector<int> start;         // the first equation of each part, and n
    std::vector<char> large;        // by block. A large one depends on later parts alone
};

/// Numbers blocks anew, so that each stands before all that it depends on.
BlockParts arrange_in_parts(const Rows& rows, std::span<const int> row_of, DiagonalBlocks& found);

} // namespace vx
