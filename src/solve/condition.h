#pragma once

#include <vector>

#include "solve/system.h"
#include "sparse/product.h"

namespace vx {

/// What rounding errors of the equations can make of the unknown that they change most, whatever units it has. Two solves tell, since random errors change the same one.
struct Condition {
    double share;               // the change, in those terms that the unknown is in: so many times the rounding unit. Where it is a half of 1/rounding, errors are all that there is of x
    double length;              // all terms that decide over the unknown, beside their part of b. If x is short there, b fits, and any change is welcome. 0: b fits in any case
};
/// terms: |A|·|x| + |b|. is_random: b is, so that no unknown is 0.
Condition condition(const System& system, const double* b, const std::vector<double>& terms, bool is_random = false);

struct Accuracy {
    double condition;           // of the matrix: that of a random solution, which is as long as any
    double backward;            // what a solve leaves of an equation, as a share of its terms
};
/// enough: a condition that is no larger may be told as any number up to that, which takes half the time.
Accuracy accuracy(const System& system, double enough = 0);

/// Whether solves with a factor leave next to nothing of the leading equations, without those of a Schur complement.
bool is_precise(const Matrix& matrix, const Analysis& analysis, const Factor& factor, int threads);

} // namespace vx
