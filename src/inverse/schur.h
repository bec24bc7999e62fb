#pragma once

#include "factor/factor.h"

namespace vx {

// The Schur complement that a factorization left in the trailing block, in the type of the factor: float in single precision,
// complex values as pairs. Its equations count from 0 here.

/// As compressed rows, start and column numbered from 1; the upper triangle for symmetric and Hermitian types. Nothing happens
/// without a Schur block or when its entries are more than start can count.
void copy_schur(const Analysis& analysis, const Factor& factor, int* start, int* column, void* values);

/// A part of a dense matrix that a window of the Schur complement is added to.
struct SchurWindow {
    int first_row, last_row, first_column, last_column;     // in the Schur complement
    void* matrix;                                           // by columns; alpha and beta are real numbers of its precision
    int stride;
    const void *alpha, *beta;
};

/// matrix := alpha · matrix + beta · S where S has entries; of symmetric and Hermitian types only those on and below the
/// diagonal. False: S is not full, and nothing is changed.
bool add_schur(const Analysis& analysis, const Factor& factor, const SchurWindow& window);

} // namespace vx
