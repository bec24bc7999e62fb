#pragma once

#include <functional>
#include <vector>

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

/// y := S·x, complex values as pairs.
void multiply_by_schur(const Analysis& analysis, const Factor& factor, const double* x, double* y);

/// Whether its diagonal entries are not much smaller than what was subtracted there, so that rounding errors are small beside them. Takes far
/// less time than the factorization.
bool has_schur_digits(const Analysis& analysis, const Factor& factor);

/// The sizes of its columns: divided by them, and rows by theirs, its largest entries are about 1.
std::vector<double> schur_column_sizes(const Analysis& analysis, const Factor& factor);

/// Puts the Schur complement that another factor of the same matrix found in place of a factor's own, which is not in files. The other
/// one is in double precision, of the same type or a general one, and its Schur complement is no larger than copy_schur() can take.
void replace_schur(const Analysis& analysis, Factor& factor, const Analysis& other_analysis, const Factor& other);

/// Solves with the equations before the Schur complement, in place; the others are x(i) = b(i). Returns false when it can't.
using LeadingSolve = std::function<bool(int columns, double* x)>;

/// The same by solves, A₂₂ - A₂₁·A₁₁⁻¹·A₁₂. Returns false when one fails.
bool replace_schur(const Analysis& analysis, Factor& factor, const Matrix& matrix, const LeadingSolve& solve, int threads);

} // namespace vx
