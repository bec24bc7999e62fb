#pragma once

#include <span>
#include <vector>

#include "sparse/entries.h"

namespace vx {

// A square matrix in blocks of consecutive variables. These functions move variables to blocks before their own, and tell for
// each one its new block. Complex entries count with their moduli.

/// To the first block that has a row with an entry above `strong` in the variable's column.
template <class T> std::vector<int> strongly_coupled(const Entries<T>& A, std::span<const unsigned> sizes, double strong);

/// For three blocks. A variable leaves block 1 or 2 for the one before when its row or its column in block 1 has a sum above
/// `coupled`, and what couples it to block 2, less `weight` times what couples it to the others, is above `margin`.
struct CouplingRule { double coupled, margin, weight; };
template <class T>
std::vector<int> coupled_by_norm(const Entries<T>& A, std::span<const unsigned> sizes, const CouplingRule& rule);

} // namespace vx
