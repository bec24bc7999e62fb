#pragma once

#include <span>

#include "sparse/entries.h"

namespace vx {

// Solutions of nearly singular systems can be so huge that the terms of A x cancel to hardly anything. Then the rounding errors of a plain difference
// hide what is left of b, and those of the entries of x are most of it. For square matrices of double and Complex, whose rows may count from 1.

/// r := b - op(A) x with twice the digits on the way. r may be b. The transposition is not conjugated. hermitian: of a triangle, which conjugates the other one.
template <class T>
void find_exact_residual(const Entries<T>& A, std::span<const T> x, std::span<const T> b, std::span<T> r, bool transposed = false, bool hermitian = false);

/// The same for the caller's matrix. Symmetric and Hermitian types ignore the transposition.
void find_exact_residual(const Matrix& matrix, bool transposed, const double* x, const double* b, double* r);

/// Rounds x anew, so that errors of its entries make up for each other: one after the other takes from r = b - A x what its column can.
template <class T> void balance_roundings(const Entries<T>& A, std::span<T> x, std::span<T> r);

} // namespace vx
