#pragma once

namespace vx {

// Entries of a factor's row as two arrays, ordered by the moduli of their values. Both are there for double and Complex and need no
// memory; the order of equal moduli depends on nothing but the row.

/// The largest ones first.
template <class T> void sort_by_magnitude(int n, int* index, T* value);

/// The k largest ones first, in any order, for k between 0 and n.
template <class T> void split_by_magnitude(int n, int* index, T* value, int k);

/// Sorts key[lo .. hi], real or integer, and moves the values along.
template <class Key> void sort_with(Key* key, int* value, int lo, int hi);

} // namespace vx
