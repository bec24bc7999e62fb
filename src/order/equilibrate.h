#pragma once

#include <vector>

#include "order/weights.h"

namespace vx {

/// Symmetric scaling, row by row: after rows and columns were divided by the exponentials of `log`, no entry has a modulus
/// above 1.
struct Equilibration {
    std::vector<double> log;
    std::vector<int> partner;       // by row: where an entry of modulus 1 stands that decided about it
    std::vector<int> empty;         // rows without any entry, which keep their size
};

// The logarithms are those of a symmetric matrix, of which only the upper triangle counts.

/// From the last row up. A row without a diagonal entry is never enlarged.
Equilibration equilibrate_upwards(const Weights& logs);

/// From the first row down. Rows with nothing on or above the diagonal come last.
Equilibration equilibrate_downwards(const Weights& logs);

} // namespace vx
