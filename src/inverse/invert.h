#pragma once

#include "factor/factor.h"

namespace vx {

/// Replaces the values of a factor by the entries of the inverse at the same places: of the matrix as it was factorized, scaled and
/// permuted. Diagonal blocks get both triangles, interchanges inside them are undone. The result has the same bits for any number of
/// threads. Not for Cholesky factors nor for one with a Schur block. When memory is short std::bad_alloc is thrown and the factor is
/// still there.
void invert(const Analysis& analysis, Factor& factor, int threads);

} // namespace vx
