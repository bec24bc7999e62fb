#pragma once

#include <map>
#include <span>
#include <vector>

#include "sparse/entries.h"

namespace vx {

/// The pivots of a factorized inverse as far as they are known: all rows before the one that is being made.
struct PivotKinds {
    explicit PivotKinds(int n) : single(n, 1), partner(n, 0), forced(n, 0) {}

    std::vector<char> single;           // wanted: a pivot of its own; others form pairs, each with the next row
    std::vector<char> partner;          // made: 1 or -1 when the next row or the one before belongs to it
    std::vector<char> forced;           // one of a pair that was not wanted
};

/// The columns left of row - shift that this row of a lower triangular pattern has. The last entry, its diagonal, never counts.
std::span<const int> usable_columns(const Rows& pattern, int row, int shift);

/// Patterns of the rows of a triangular factor L for which L A Lᵀ is nearly diagonal: those of a power of A, without small products,
/// and no more than the largest entries.
class PowerPatterns {
public:
    struct Rules {
        int power = 2;                  // 0: everything left of the diagonal
        double drop = 0;                // products up to this size don't count
        double scale = 1, exponent = 0.5;       // row i may have scale · (i - first)^exponent entries
    };

    /// A is symmetric, with both triangles. All arguments must stay where they are.
    PowerPatterns(const Entries<double>& A, const Rules& rules, const PivotKinds& pivots);

    /// Ascending columns from `first` on. They last until the next call.
    std::span<const int> find(int row, int first);

private:
    /// The largest entries of a long row, in the columns that are eliminated.
    struct LargestEntries {
        std::vector<int> entry;                     // the largest one first
        double others = 0;                          // no other one is larger
        int seen;                                   // where the row goes on
    };

    bool is_long(int row) const { return A_.rows.end(row) - A_.rows.first(row) > longest_; }
    std::size_t limit(int row, int first) const;
    void expand(int row, int first, std::size_t most);
    bool expand_by_largest(int row, std::size_t most);
    const LargestEntries& largest_of(int row, int end);
    std::size_t expand_to_candidates(int row, double least);
    double find_candidates(int row, std::size_t depth);
    void reach(int to, double product);
    void spread(int from, double weight, int first);
    void end_level();
    std::size_t count_before(int row) const;
    void keep_columns_before(int row);
    void complete_pairs();
    void keep_largest(std::size_t most);

    Entries<double> A_;
    Rules rules_;
    const PivotKinds& pivots_;
    std::vector<int> columns_, reached_, completed_;
    std::vector<double> value_, next_;              // of each column at the last level that reached it, and at this one
    std::vector<char> is_reached_, is_member_;

    std::vector<double> weight_;                    // the entries of a row, by column
    int longest_;                                   // of the rows that are read as a whole
    std::size_t room_;                              // for the largest entries of each other row
    std::map<int, LargestEntries> largest_;         // by row
    std::vector<int> candidates_;
};

} // namespace vx
