#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/buffer.h"
#include "sparse/rows.h"

namespace vx {

/// Weights of the entries of a matrix, row by row.
struct Weights {
    int columns = 0;
    std::vector<std::int64_t> start{0};
    Buffer<int> column;
    Buffer<double> weight;
    bool symmetric = false;

    int rows() const { return int(start.size()) - 1; }
};

/// Gives rows to columns. With the weights of log_magnitudes() the exponentials of row_log[i] and column_log[j] are scaling
/// factors after which the matched entries have modulus 1 and no entry is larger.
struct Matching {
    std::vector<int> row_of;            // by column; -1: none
    std::vector<double> row_log;        // the largest double: no entry in this row
    std::vector<double> column_log;
};

/// The logarithms of the moduli in the leading block, of symmetric types in both triangles. Zeros and what is no finite number
/// have no entry.
Weights log_magnitudes(const Matrix& matrix, int leading, int threads);

/// The logarithms of what is stored of a matrix that need not be square.
Weights log_stored(const Matrix& matrix, int columns);

/// Weights as they are given.
Weights weights_from(const Rows& rows, int columns, const double* values);

/// The logarithms for the equations split .. leading-1 of a symmetric matrix, as rows, and those before them.
Weights log_couplings(const Matrix& matrix, int split, int leading, int threads);

/// Matches as many rows as possible. When these are all rows or all columns, their entries have the largest possible sum of
/// weight - column_weight[j]. For each entry weight + row_log + column_log is at most 0, and exactly 0 for the matched ones.
Matching find_matching(Weights weights, std::vector<double> column_weight);

/// Turns the matching of a square matrix into a permutation: a column that is left over gets a row that is left over, its own
/// when possible.
void complete(Matching& matching);

/// The permutation of `equations` in which each constraint, as a row of the matching, changes places with its variable, as a column. Variables
/// come first.
std::vector<int> exchanged(const Matching& constraints, int equations);

/// The permutation of a square matrix that has the largest product on the diagonal.
Matching find_diagonal(Weights weights);

/// That permutation, mostly much sooner, for entries that lead from each block of equations to itself and to blocks with lower numbers.
Matching find_diagonal(Weights weights, std::span<const int> block);

/// Scaling factors that would take numbers to the end of their range are worse than none: all become 1 and the answer is false. Rows
/// without entries get 1.
bool keep_usable(Matching& matching);

} // namespace vx
