#pragma once

#include <optional>
#include <span>
#include <vector>

#include "order/weights.h"

namespace vx {

/// Gives rows to columns. With the weights of log_magnitudes() the exponentials of row_log[i] and column_log[j] are scaling
/// factors after which the matched entries have modulus 1 and no entry is larger.
struct Matching {
    std::vector<int> row_of;            // by column; -1: none
    std::vector<double> row_log;        // the largest double: no entry in this row
    std::vector<double> column_log;
    bool mirrored = false;              // all rows of a general matrix were matched as those of a symmetric one: see match_mirrored()
    bool is_balanced = false;           // and all of it: entries beside matched ones are about as large in a row as in its column
};

/// Matches as many rows as possible. When these are all rows or all columns, their entries have the largest possible sum of
/// weight - column_weight[j]. For each entry weight + row_log + column_log is at most 0, and exactly 0 for the matched ones.
Matching find_matching(Weights weights, std::vector<double> column_weight);

/// Turns the matching of a square matrix into a permutation: a column that is left over gets a row that is left over, its own
/// when possible. Returns the columns that got their own.
std::vector<int> complete(std::vector<int>& row_of);

/// The permutation of `equations` in which each constraint, as a row of the matching, changes places with its variable, as a column. Variables
/// come first.
std::vector<int> exchanged(const Matching& constraints, int equations);

/// The permutation of a square matrix that has the largest product on the diagonal.
Matching find_diagonal(Weights weights);

/// That permutation, mostly much sooner, for entries that lead from each block of equations to itself and to blocks with lower numbers.
Matching find_diagonal(Weights weights, std::span<const int> block);

/// The matching of a symmetric matrix for a general one whose mirrored entries have nearly the same modulus in some units of equations and unknowns, as most have it
/// that come from physics. block: as above, or empty. Null for other matrices.
std::optional<Matching> match_mirrored(const Weights& weights, std::span<const int> block);

/// Scaling factors that would take numbers to the end of their range are worse than none: all become 1 and the answer is false. Rows
/// without entries get 1.
bool keep_usable(Matching& matching);

} // namespace vx
