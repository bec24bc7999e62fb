#pragma once

#include <span>
#include <vector>

#include "factor/factor.h"

namespace vx {

/// An entry of the inverse of the matrix that was factorized, by positions of the factor.
struct InverseEntry { int row, column; };

/// Their values, complex ones as pairs. Each column takes a solve along
/// the path from its supernode to the root and back to those of its rows, which is little for the trees of very sparse
/// matrices, or through all of a factor in parts. Quickest when columns are in order.
std::vector<double> single_entries(const Analysis& analysis, const Factor& factor, std::span<const InverseEntry> entries,
                                   int threads);

} // namespace vx
