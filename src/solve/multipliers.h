#pragma once

#include <vector>

#include "factor/factor.h"

namespace vx {

/// The largest entry of L, and of U in relation to the pivots of its rows; infinite when pivots were replaced. Solves lose about as many digits as it
/// has, entries of an inverse up to twice as many. Takes as long as a look at all values.
///
/// A. M. Erisman, J. K. Reid, Monitoring the stability of the triangular factorization of a sparse matrix, Numer. Math. 22, 1974.
double largest_multiplier(const Analysis& analysis, const Factor& factor);

/// Marks the equations whose pivots were replaced, or are so small that multipliers exceed 100, wherever interchanges have taken them from. Returns
/// whether there are any new ones.
bool mark_small_pivots(const Analysis& analysis, const Factor& factor, std::vector<char>& marks);

} // namespace vx
