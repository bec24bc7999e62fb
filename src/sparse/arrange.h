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

/// Row i moves to to[i].
Arranged permute_rows(const Rows& rows, std::span<const int> to);

// Entries on one side of the diagonal; by columns: row j lists the rows with an entry in column j.

Arranged strict_upper(const Rows& rows);
Arranged strict_upper_by_columns(const Rows& rows);
Arranged strict_lower_by_columns(const Rows& rows, int columns);

/// Rows r0 .. r1-1 and columns c0 .. c1-1.
Arranged window(const Rows& rows, int r0, int r1, int c0, int c1);

/// The sizes of nb parts of n rows, which are equal but for the last one; the log tells them.
std::vector<int> equal_parts(int n, int nb);

/// A square matrix as nb x nb blocks, cut before the indices `cuts`, of which the first is 0 and the last the order. Row r of
/// block (I, J) becomes row nb cuts[I] + J (cuts[I+1] - cuts[I]) + r, and columns count from the block's first one.
Arranged grid(const Rows& rows, std::span<const int> cuts);

// Two matrices into one: the entries of b count on from those of a.

/// b stands to the right of a.
Arranged beside(const Rows& a, int columns, const Rows& b);

/// b stands below a.
Arranged above(const Rows& a, const Rows& b);

/// b takes the place of what a has in rows r0 .. and columns c0 .. ; what doesn't fit into a is left out.
Arranged insert(const Rows& a, int columns, const Rows& b, int b_columns, int r0, int c0);

/// Sorts one row by its columns; each has `parts` numbers in values, which move along. Needs no memory.
void sort_row(unsigned* column, double* values, int parts, int length);

} // namespace vx
