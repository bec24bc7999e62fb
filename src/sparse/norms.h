#pragma once

#include <vector>

#include "sparse/entries.h"

namespace vx {

// Moduli of the entries, for double and Complex. Of a matrix that is stored as a triangle both count.

enum class Side { rows, columns };

template <class T> double frobenius_norm(const Entries<T>& A);
template <class T> std::vector<double> sums_of_moduli(const Entries<T>& A, Side side);
template <class T> std::vector<double> largest_moduli(const Entries<T>& A, Side side);      // 0 where there is no entry

/// Σ |Σ a(i,j)|, the inner sums along the rows of what is stored.
template <class T> double sum_of_row_sums(const Entries<T>& A);

} // namespace vx
