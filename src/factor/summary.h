#pragma once

#include "factor/factor.h"

namespace vx {

/// The values in the supernodes that are not factorized.
std::int64_t schur_entries(const Analysis& analysis, MatrixType type);

/// What a factorization needs between calls, or at a time where the factor goes to files.
std::size_t factor_bytes(const Analysis& analysis, MatrixType type, const FactorOptions& options);

/// Inertia and counts of a finished factor, all of it, whichever supernodes were computed last.
Summary summarize(const Analysis& analysis, const Factor& factor);

/// That of a finished factor. Takes as long as a tenth of the factorization of very sparse matrices, so only who wants it asks.
Determinant determinant(const Analysis& analysis, const Factor& factor);

/// From the order of elimination to that of the pivots. Interchanges of 1×1 and 2×2 pivots are those of LAPACK, inside each
/// supernode.
void interchange(const Analysis& analysis, const Factor& factor, int* perm);

} // namespace vx
