#pragma once

#include "factor/factor.h"

namespace vx {

/// The values in the supernodes that are not factorized.
std::int64_t schur_entries(const Analysis& analysis, MatrixType type);

/// Inertia and counts of a finished factor, all of it, whichever supernodes were computed last.
Summary summarize(const Analysis& analysis, const Factor& factor);

/// That of a finished factor. Takes as long as a tenth of the factorization of very sparse matrices, so only who wants it asks.
Determinant determinant(const Analysis& analysis, const Factor& factor);

} // namespace vx
