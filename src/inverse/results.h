#pragma once

#include "factor/factor.h"

namespace vx {

/// Solutions are refined, but callers take the determinant and the Schur complement as the factor has them. So this looks whether tiny or
/// replaced pivots spoiled either in a new factor. If so, both come from another factor, whose analysis later values begin with.
/// Returns whether they are right then. Costs a solve where pivots are of very different size, else next to nothing. Where nothing helps, the
/// factor remembers how many pivots were replaced, and later ones with about as many are taken as they are. determinant: that of the factor, if it
/// is wanted.
bool mend_results(const Matrix& matrix, const Analysis& analysis, Factor& factor, std::optional<Determinant>& determinant, int threads);

/// The determinant of a factor that others may be solving with: it stays as it is, also where another one has to tell.
Determinant checked_determinant(const Matrix& matrix, const Analysis& analysis, const Factor& factor, int threads);

} // namespace vx
