#pragma once

#include <array>

#include "base/matrix_type.h"

namespace vx {

/// Columns of a supernode, for every team, or results would have other bits.
constexpr int usual_supernode_width(MatrixType type) { return is_symmetric(type) ? 80 : 128; }

/// The options that shape the structure. The analysis freezes them: whatever a later call passes, arrays that were sized by
/// them stay right.
struct Plan {
    enum class Method { minimum_degree = 0, constrained_minimum_degree = 1, dissection = 2, dissection_metis5 = 3, amd = 4 };
    enum class Matching { none, pairs, padded_pairs };

    MatrixType type = MatrixType::real_general;
    MatrixType given_type = MatrixType::real_general;   // what callers say. Where a pivot vanishes, a structurally symmetric matrix becomes a general one
    int threads = 1;                    // planned for; later calls may use fewer
    Method method = Method::dissection;
    bool parallel_dissection = false;
    std::array<int, 8> metis{};         // first word not 0: the other seven are used
    Matching matching = Matching::none; // general types: any value but none matches rows to columns
    bool prefers_diagonal = false;      // general types: where the matrix mirrors itself, equations are paired, and other rows stay. In an analysis: they were
    bool scaling = false;               // apply the scaling that the matching finds
    int caller_order = 0;               // > 0: perm is the order; < 0: the order is returned there
    int widest_supernode = usual_supernode_width(type);     // columns
    int partial_solve = 0;              // 1, 2: only the equations marked in perm are solved for
    int schur = 0;                      // trailing equations that are kept apart
    int block = 0;                      // > 1: equations come in blocks of this size
    int dense_tail = 0;                 // trailing equations that stay out of the ordering
    bool unrefined = false;             // the factor has to give solutions by itself: nobody refines them
    bool separates_blocks = true;       // factorizes diagonal blocks apart where that pays, and variables that constraints fix
    int files = 0;                      // > 0: the factor goes to files, one for each of so many domains and one for what stands above them
    int parts = 1;                      // the factorization finishes so many parts of the tree one after the other, then the top
    bool timed = false;                 // the caller wants messages, which tell how long the steps of the analysis take
};

} // namespace vx
