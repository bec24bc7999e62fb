#pragma once

#include <vector>

#include "solve/system.h"

namespace vx {

/// How many times the rounding errors of equations whose terms add up to so much, |A|·|x| + |b|, can change the unknown that changes most, as a share of the terms in its own
/// equations: the same in any units. Two solves tell, and random errors which unknown that is. Above 1/rounding the errors are all that there is of x.
double condition(const System& system, const std::vector<double>& terms);

/// The same for the solution that is longest because of the matrix alone.
double condition(const System& system);

} // namespace vx
