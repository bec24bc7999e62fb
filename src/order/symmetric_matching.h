#pragma once

#include <vector>

#include "order/matching.h"

namespace vx {

// Matchings of a symmetric matrix with itself, for pivots of one and two rows: each row has a partner, whose partner it is, or
// stays alone.

/// The largest product of moduli as far as its cycles fall into pairs; of odd ones a row stays alone. After rows and columns were
/// multiplied by the exponentials of `log`, no entry has a modulus above 1.
struct SymmetricMatching {
    std::vector<int> partner;       // the row itself: none
    std::vector<double> log;
};
SymmetricMatching match_symmetric(const Weights& logs);

/// Row by row, each with one that is still free.
struct GreedyRule {
    bool from_last;                 // rows from the last one up, and the first column that is free; else from the first one down, and the
                                    // largest entry
    bool enlarge;                   // whether factors of pairs may be above 1
    double negligible;              // diagonal entries below it are none
};
struct GreedyMatching {
    std::vector<int> partner;
    std::vector<double> scale;      // gives the entry between partners, or that of a single row, the modulus 1
    int singles = 0;                // rows that found no partner; one may have been found by another row since
    std::vector<int> weak;          // those of them without a diagonal entry, which keep their size
};
GreedyMatching match_greedily(const Matrix& matrix, const GreedyRule& rule);

} // namespace vx
