#pragma once

#include "factor/factor.h"

namespace vx {

/// Types whose inverse can be had; the others need a factor of another kind.
constexpr bool has_inverse(MatrixType type) { return !is_positive(type) && !is_hermitian(type); }

/// In seconds.
struct InversionTimes { double preparation = 0, allocation = 0, computation = 0; };

/// Replaces the values of a factor by the entries of the inverse at the same places: of the matrix as it was factorized, scaled
/// and permuted. Diagonal blocks get both triangles, interchanges inside them are undone. The result has the same bits for any
/// number of threads. Not for a factor with a Schur block. When memory is short std::bad_alloc is thrown and the factor is
/// still there.
InversionTimes invert(const Analysis& analysis, Factor& factor, int threads);

} // namespace vx
