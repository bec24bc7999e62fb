#pragma once

#include <span>

#include "sparse/entries.h"

namespace vx {

// Triangular systems: x holds the right-hand side and then the solution. There for double and Complex. A zero on the diagonal gives
// infinite or undefined values.

/// L x = b. L has ones on its diagonal, which are not stored, and lies by columns: row i of `columns` holds what is below them in column i.
template <class T> void solve_unit_lower(const Entries<T>& columns, std::span<T> x);

/// (1 + L D⁻¹) x = b, with what is below the diagonal in L.
template <class T> void solve_lower_over_diagonal(const Entries<T>& columns, const T* d, std::span<T> x);

/// (D + U) x = b, with what is above the diagonal in U, by rows.
template <class T> void solve_upper(const Entries<T>& U, const T* d, std::span<T> x);

/// D (1 + U) x = b.
template <class T> void solve_diagonal_and_unit_upper(const Entries<T>& U, const T* d, std::span<T> x);

} // namespace vx
