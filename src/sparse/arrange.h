#pragma once

#include <span>
#include <vector>

#include "sparse/rows.h"

namespace vx {

/// An entry on its way to a new matrix, with the number of the entry that it copies.
struct Placed { int row, column, source; };

/// Compressed rows with ascending columns, made from the entries of another matrix.
struct Arranged {
    std::vector<int> start;
    LargeVector<int> column;
    LargeVector<int> source;        // by entry; equal places keep the order in which they came

    operator Rows() const { return {int(start.size()) - 1, start.data(), column.data(), 0}; }
};

/// Puts entries in order, in linear time.
Arranged arrange(int rows, int columns, const std::vector<Placed>& entries);

/// Column j of the matrix becomes row j.
Arranged transpose(const Rows& rows, int columns);

/// Both triangles of a symmetric matrix that is given by its upper one.
Arranged expand_triangle(const Rows& upper);

/// Entry (i, j) moves to (to[i], to[j]); in a triangle it stays on or above the diagonal.
Arranged permute(const Rows& rows, std::span<const int> to, bool triangle);

/// The pattern of A + Aᵀ, each place once; source tells nothing.
Arranged symmetrize(const Rows& rows);

/// All entries and, where a row has no diagonal entry, a new one of source -1.
Arranged complete_diagonal(const Rows& rows, int columns);

/// Sorts one row by its columns; each has `parts` numbers in values, which move along. Needs no memory.
void sort_row(unsigned* column, double* values, int parts, int length);

} // namespace vx
