#pragma once

#include "order/diagonal_blocks.h"
#include "symbolic/analysis.h"
#include "symbolic/elimination_tree.h"
#include "symbolic/pairs.h"

namespace vx {

/// The rest of analyse() when the pattern is checked and the values have told what they can.
std::shared_ptr<Analysis> analyse(const Matrix& matrix, const Plan& plan, const Preprocessing& found, int* perm);

// The steps of analyse(). Each fills its part of the Analysis from the parts before it.

// elimination_order.cpp

/// perm, marked, marked_tail, in operations about how many there are, if that is known, and in peak_bytes what that took. perm: what
/// the caller handed in. known: what some order makes of some graph, often of this one. Returns the leaf domains as positions;
/// domains: how many are wanted.
std::vector<Range> order_equations(Analysis& a, const Pattern& graph, const Pairs& pairs, const int* perm, int domains, Evaluation& known);

/// The equations of a matrix that are no diagonal block by themselves. The others need no order, and their structure is that of the matrix.
struct CoupledEquations {
    std::vector<int> equation;              // their numbers in the matrix
    Analysis structure;                     // of them alone
    std::vector<int> place;                 // by column of this structure: which one it is among all
};

/// perm and position of all equations, so that diagonal blocks stand one behind the other. coupled: its order becomes the
/// same. Returns for each row of U the first column that it leaves to other parts. Empty: it has all of them.
std::vector<int> separate_blocks(Analysis& a, const Rows& rows, DiagonalBlocks blocks, CoupledEquations& coupled);

// supernodes.cpp

/// Supernodes: columns j-1 and j share one when j is the parent of j-1 and column j-1 has just the rows of j and its own. None is
/// wider than the plan allows, none crosses the start of a trailing block.
void find_supernodes(Analysis& a, const std::vector<int>& parent, const std::vector<int>& count);

/// The rows of each supernode and the places of its blocks.
void find_rows(Analysis& a, const Evaluation& known);

/// The supernodes of coupled equations, and between them the others, each for itself.
void join_supernodes(Analysis& a, const CoupledEquations& coupled);

/// Their rows, with those in which U has entries of other diagonal blocks, the places of their blocks, and the updates, which `coupled` loses.
/// upper: as group_input() leaves it; what belongs to blocks of a single equation gets its places.
void join_rows(Analysis& a, CoupledEquations& coupled, InputMap::Part& upper);

/// Gives the first `count` supernodes, each a variable that is fixed and its constraint, the rows where the matrix has entries, in no
/// order. lower: as group_input() leaves it. After find_sources(), since these rows get no updates from there.
void add_fixed_rows(Analysis& a, int count, const InputMap::Part& lower);

/// The leaf domains as supernodes.
void convert_domains(Analysis& a, const std::vector<Range>& positions);

// updates.cpp

/// For each supernode those that update it.
void find_sources(Analysis& a);

void count_operations(Analysis& a);

// input_map.cpp

/// Tells for each column of L and row of U which entries of the matrix belong there, and their rows or columns in the factor. For symmetric
/// matrices this needs the order alone, else the supernodes too. beyond: see separate_blocks().
InputMap group_input(const Analysis& a, const Rows& rows, const std::vector<int>& beyond);

/// Turns these rows and columns into places in the supernodes.
void find_places(const Analysis& a, InputMap& map);

} // namespace vx
