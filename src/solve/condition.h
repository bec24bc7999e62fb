#pragma once

#include <vector>

#include "solve/system.h"
#include "sparse/product.h"

namespace vx {

/// The most that rounding errors of the equations can change an unknown, as a share of the terms in those that it is in: so many times the rounding unit, whatever units it has. terms:
/// |A|·|x| + |b|. Two solves tell, since random errors change the same unknown most. Where it is a half of 1/rounding, errors are all that there is of x.
double condition(const System& system, const std::vector<double>& terms);

/// How much larger than b the terms of equations can get, at most, in the units in which that is least. What is moderate is sure to have no weak directions.
constexpr double moderate_growth = 1e10;
double growth(const System& system, Product& product);

struct Accuracy {
    double condition;           // of the matrix: that of a random solution, which is as long as any
    double backward;            // what a solve leaves of an equation, as a share of its terms
};
Accuracy accuracy(const System& system);

} // namespace vx
