#pragma once

#include <span>
#include <vector>

#include "sparse/rows.h"

namespace vx {

/// Equations that all depend on each other form a block. Returns the block of each equation, by column, numbered so that no entry
/// stands above the diagonal blocks. row_of: the row that gives each column its diagonal entry; empty: every row stays.
std::vector<int> diagonal_blocks(const Rows& rows, std::span<const int> row_of);

} // namespace vx
