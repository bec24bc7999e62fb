#pragma once

#include "solve/other_factors.h"

namespace vx {

/// Where entries of an inverse come from.
struct Choice {
    std::shared_ptr<OtherFactor> other;                // null: the factor that is there
    bool solves = false;                                // one for each column, in place of an inversion
    bool doubtful = false;                              // digits may be lost, even all
    bool has_matrix = false;                            // the same choice can be made again; false where the factor that is there will do
};

/// Nothing refines an inverse, and rounding errors of an inversion are multiplied by the squares of the entries of L. So where these are large or
/// pivots were replaced, solves take its place, which survive more growth, unless they take too long; and other factors are tried where these are better.
/// That takes the values that were factorized, else there is a warning at most. Failure is thrown with ErrorClass::numerical when the matrix is
/// singular.
Choice choose_factor(const Matrix& matrix, const Analysis& analysis, const Factor& factor, int threads);

} // namespace vx
