#pragma once

#include <map>
#include <span>
#include <vector>

#include "krylov/long_rows.h"
#include "sparse/entries.h"

namespace vx {

/// Products of two rows of a matrix with each other. They are asked for with more and more columns.
class RowProducts {
public:
    /// The sum over the columns before `end`.
    long double operator()(const Entries<double>& A, int row, int other, int end);

private:
    struct Sum {
        long double value = 0;
        int end = 0, at = 0, other_at = 0;      // the columns so far, and where each row goes on
    };
    std::map<std::pair<int, int>, Sum> sums_;
};

/// Small problems with a few rows of a large matrix: which multiples x of them add up to given values f in the columns Q?
/// min |A(J, Q)ᵀ x - f|. One object takes one after the other; none costs more than the entries of its rows, and a few long ones cost less.
class LocalProblem {
public:
    /// The entries must stay where they are.
    explicit LocalProblem(const Entries<double>& A) : A_(A), longest_(longest_plain_row(A.rows)), place_(A.columns, -1) {}

    /// J are these rows, Q all columns among first .. end-1 where one of them has an entry, f is 0. Both lists ascend. The aims are
    /// the columns where f may get another value.
    void pose(std::span<const int> rows, int first, int end, std::span<const int> aims);
    /// Q is J. Ascending rows.
    void pose_square(std::span<const int> rows);
    /// The value of f in this column, if Q has it.
    void aim(int column, double value)
    {
        if (place_[column] >= 0) f_[place_[column]] = value;
    }

    int equations() const { return equations_; }

    // x comes as 0, and stays so where there is no answer.

    void solve_densely(std::span<double> x);                                        // the shortest x that is best
    void solve_by_lsqr(double tolerance, int steps, std::span<double> x);
    // For square problems of symmetric matrices
    void solve_by_gmres(std::span<double> x);
    void solve_exactly(std::span<double> x);

private:
    /// A long row of J. In most columns it is alone, or with others of its kind: these equations become as many as there are such rows.
    struct LongRow {
        int row;
        std::vector<double> value;      // in each column of Q that is an equation of its own
        std::vector<double> joined;     // in the equations that stand for the others
    };

    void clear();
    void add(int column);
    void number(std::span<const int> rows);
    int join(int end);
    std::vector<double> equalize();

    Entries<double> A_;
    int longest_;
    std::vector<LongRow> long_;
    RowProducts products_;
    std::vector<int> place_;            // of each column in Q, or -1
    std::vector<int> columns_;          // Q, or those of its columns that are equations of their own
    int equations_ = 0;
    Sparse<double> B_;                  // A(J, Q)
    std::vector<double> f_, dense_, work_;
};

} // namespace vx
