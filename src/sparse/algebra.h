#pragma once

#include <span>

#include "sparse/entries.h"

namespace vx {

// What is done with typed matrices. Operations that make a matrix give ascending columns, and a whole one unless they say otherwise.
// All are there for double and Complex.

/// y := alpha A x + beta y; with beta = 0 nothing is read from y. Row sums run in stored order with fused multiply-adds.
template <class T> void multiply(const Entries<T>& A, std::span<const T> x, std::span<T> y, double alpha = 1, double beta = 0);

/// How far behind the diagonal entries lie; 0 when none does.
int reach(const Rows& rows);

/// How many entries the longest row has.
int longest_row(const Rows& rows);

/// y := A x for a square matrix. Returns x·y, which takes hardly more time. reach: no entry lies further behind the diagonal.
template <class T> T multiply_and_dot(const Entries<T>& A, std::span<const T> x, std::span<T> y, int reach);

/// multiply() with the transposed matrix.
template <class T> void multiply_transposed(const Entries<T>& A, std::span<const T> x, std::span<T> y, double alpha = 1, double beta = 0);

template <class T> Sparse<T> copy(const Entries<T>& A);
/// Copies a square matrix whose rows may have any order and count from 1.
template <class T> Sparse<T> sorted_copy(const Rows& rows, bool triangle, const T* values);
/// Copies a square matrix that may have several entries in one place, which are added up, in any order; in a triangle those below the diagonal
/// count as their mirror images.
template <class T> Sparse<T> tidied(const Entries<T>& A);
template <class T> Sparse<T> transposed(const Entries<T>& A);

/// Both triangles of a matrix that may be stored as one.
template <class T> Sparse<T> whole(const Entries<T>& A);

/// The upper triangle, which stands for a symmetric matrix afterwards.
template <class T> Sparse<T> upper(const Entries<T>& A);

/// Rows r0 .. r1-1 and columns c0 .. c1-1 of a whole matrix.
template <class T> Sparse<T> submatrix(const Entries<T>& A, int r0, int r1, int c0, int c1);

/// Without what stands beside the diagonal in the first `leading` rows and columns. Keeps the kind of storage.
template <class T> Sparse<T> diagonalized(const Entries<T>& A, int leading);

/// With a zero where a row has no diagonal entry. Keeps the kind of storage.
template <class T> Sparse<T> with_diagonal(const Entries<T>& A);

/// Entry (i, j) moves to (to[i], to[j]). Keeps the kind of storage.
template <class T> Sparse<T> permuted(const Entries<T>& A, std::span<const int> to);

/// A B, for whole matrices. Places where sums cancel stay.
template <class T> Sparse<T> product(const Entries<T>& A, const Entries<T>& B);

// A B in two steps, for who provides the memory: where each row begins, then columns and values.
std::vector<int> product_starts(const Rows& A, const Rows& B, int columns);
template <class T> void fill_product(const Entries<T>& A, const Entries<T>& B, const std::vector<int>& start, int* column, T* value);

/// alpha A + beta B, both stored in the same way. Places where sums cancel stay.
template <class T> Sparse<T> sum(const Entries<T>& A, double alpha, const Entries<T>& B, double beta);

/// One entry for each size x size block with a value other than 0: its value of largest modulus, the last one of several.
template <class T> Sparse<T> condensed(const Entries<T>& A, int size);

/// The order of a block at the end with a zero diagonal, as constraints have it; 0: there is none. It begins with the first row that has
/// nothing from the diagonal on but an entry of at most 1e-8 in its last place.
template <class T> int constraints(const Entries<T>& A);

/// The diagonal; 0 where there is no entry.
template <class T> std::vector<T> diagonal(const Entries<T>& A);

/// One step of Jacobi's method: x := (1 - omega) x + omega D⁻¹ (b - (A - D) x). Rows whose diagonal is missing or zero stay as they are.
template <class T> void jacobi_step(const Entries<T>& A, std::span<const T> b, double omega, std::span<T> x);

/// A complex matrix X + i Y as a real one of twice the size: (X -Y; Y X), or the symmetric (X Y; Y -X).
Sparse<double> real_form(const Entries<Complex>& A, bool symmetric);
/// From the upper half of the first of these forms.
Sparse<Complex> complex_form(const Entries<double>& A);

} // namespace vx
