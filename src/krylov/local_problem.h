#pragma once

#include <span>
#include <vector>

#include "sparse/entries.h"

namespace vx {

/// Small problems with a few rows of a large matrix: which multiples x of them add up to given values f in the columns Q?
/// min |A(J, Q)ᵀ x - f|. One object takes one after the other; none costs more than the entries of its rows.
class LocalProblem {
public:
    /// The entries must stay where they are.
    explicit LocalProblem(const Entries<double>& A) : A_(A), place_(A.columns, -1) {}

    /// J are these rows, Q all columns among first .. end-1 where one of them has an entry, f is 0.
    void pose(std::span<const int> rows, int first, int end);
    /// Q is J. Ascending rows.
    void pose_square(std::span<const int> rows);
    /// The value of f in this column, if Q has it.
    void aim(int column, double value)
    {
        if (place_[column] >= 0) f_[place_[column]] = value;
    }

    int equations() const { return B_.columns; }

    // x is 0 where there is no answer.

    void solve_densely(std::span<double> x);                                        // the shortest x that is best
    void solve_by_lsqr(double tolerance, int steps, std::span<double> x);
    // For square problems of symmetric matrices
    void solve_by_gmres(std::span<double> x);
    void solve_exactly(std::span<double> x);

private:
    void clear();
    void number(std::span<const int> rows);

    Entries<double> A_;
    std::vector<int> place_;            // of each column in Q, or -1
    std::vector<int> columns_;          // Q
    Sparse<double> B_;                  // A(J, Q)
    std::vector<double> f_, dense_, work_;
};

} // namespace vx
