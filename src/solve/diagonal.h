#pragma once

#include "sparse/rows.h"

namespace vx {

/// What one look at a matrix with as many entries as rows tells.
struct DiagonalCheck {
    int error = 0;                      // 0: one entry in each row and column, none of them 0. i: row i, from 1, breaks this
                                        // structure; -i: its value is 0
    int positive = 0, negative = 0;     // real parts, up to the failing row
    double log_determinant = 0;         // of the modulus, also up to there
    double phase = 0;                   // of the determinant of a complex matrix
};

/// Whether the matrix has as many entries as rows, so that it is a diagonal one or singular. But a triangle may also couple constraints
/// to variables, one to one.
bool has_diagonal_shape(const Matrix& matrix);

/// Tells whether the matrix can be solved without a factorization: a diagonal or, for the types that store both triangles, a
/// diagonal with its columns interchanged.
DiagonalCheck check_diagonal(const Matrix& matrix);

/// x := A⁻¹ · b or A⁻ᵀ · b for a matrix that passed the check. b may be x.
void solve_diagonal(const Matrix& matrix, bool transposed, int columns, const double* b, double* x);

/// Replaces the values of a matrix that passed the check by those of its inverse at the same places.
void invert_diagonal(const Matrix& matrix, double* values);

} // namespace vx
