#pragma once

#include <vector>

#include "symbolic/analysis.h"
#include "symbolic/schedule.h"

namespace vx {

/// Which equations of A·x = b meet where A = Q·R is made, for all matrices of one pattern. R has the structure of the Cholesky factor of AᴴA, which is
/// analysed here, without its values. Equations that share an unknown meet in the front of a supernode. What is left of them goes on to its parent.
///
/// Long equations would fill R. They are cut into shorter ones with new unknowns between them (J. F. Grcar, Matrix stretching for linear equations, 1990):
/// a₁x₁ + a₂x₂ + a₃x₃ = b becomes a₁x₁ + s = b, a₂x₂ - s + t = 0 and a₃x₃ - t = 0.
struct OrthogonalStructure : Analysis {
    explicit OrthogonalStructure(const Matrix& general, int threads);

    // Equations, in the order in which they come to the fronts. Those without unknowns are behind the others.
    std::vector<int> first_equation;        // supernodes()+1
    std::vector<int> row;                   // of the matrix; -1: a later piece of a long one, whose right side is 0
    std::vector<int> scaled_as;             // the same, of later pieces too
    std::vector<int> start;                 // of each equation's items, and the end
    struct Item { int place, entry; };      // place: in rows() of the front. entry: of the matrix, or one of these
    enum : int { plus_one = -1, minus_one = -2 };
    LargeVector<Item> items;

    std::vector<int> first_child, next_child;               // -1: none
    Buffer<int> place_above;                                // by item of row_index: where the parent has this row; its own columns have none

    double values = 0, work = 0;            // entries of Q and R, operations
    Schedule schedule;                      // of the fronts

    int equations() const { return int(row.size()); }
};

} // namespace vx
