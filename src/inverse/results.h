#pragma once

#include "factor/factor.h"

namespace vx {

/// Replaces a wrong determinant or Schur complement of a new factor by that of another one. Returns whether they are right then. Costs a solve where
/// pivots are of very different size, else next to nothing. determinant: that of the factor, if it is wanted.
bool mend_results(const Matrix& matrix, const Analysis& analysis, Factor& factor, std::optional<Determinant>& determinant, int threads);

/// The determinant of a factor that others may be solving with: it stays as it is, also where another one has to tell.
Determinant checked_determinant(const Matrix& matrix, const Analysis& analysis, const Factor& factor, int threads);

} // namespace vx
