/*
 * Sets up small least-squares or square systems from chosen rows of a sparse matrix and solves
 * them by one of several methods. pose or pose_square lists the columns, number fills B, whose
 * rows are the unknowns and whose columns are the equations, and a solver then reads B and f.
 * Since number zeroes f, a right-hand side has to be set between posing and solving. Long rows can
 * take a shortcut: join replaces their many other columns by a small triangle, using running
 * products from RowProducts.
 */
#include "krylov/local_problem.h"

#include <algorithm>
#include <cmath>

#include "dense/blas.h"
#include "krylov/classes.h"
#include "krylov/lsqr.h"
#include "krylov/methods.h"
#include "sparse/norms.h"

namespace vx {

// Product of two rows over the columns before `end`. The sum and both places in the rows are kept,
// so a later call with a larger `end` only adds what is new; a smaller one starts again. The key
// doesn't hold A, so an object must stay with one matrix.
long double RowProducts::operator()(const Entries<double>& A, int row, int other, int end)
{
    Sum& sum = sums_[{row, other}];
    if (sum.end == 0 || end < sum.end) sum = {0, 0, A.rows.first(row), A.rows.first(other)};
    const int* const index = A.rows.index;
    const int row_end = A.rows.end(row), other_end = A.rows.end(other);
    int &i = sum.at, &j = sum.other_at;
    // Needs ascending columns. With columns 1, 4, 7 and 4, 7, 9 and end = 5, only column 4 is
    // multiplied and both places stop at 7, from where end = 8 goes on.
    while (i < row_end && j < other_end && std::max(index[i], index[j]) < end) {
        const int difference = index[i] - index[j];
        if (difference == 0) sum.value += (long double)(A.values[i]) * A.values[j];
        i += difference <= 0;
        j += difference >= 0;
    }
    sum.end = end;
    return sum.value;
}

void LocalProblem::clear()
{
    // Only listed columns are reset, which costs as much as the last problem and not as much as
    // the matrix. It has to come before the list is emptied, or old places would stay behind.
    for (const int column : columns_) place_[column] = -1;
    columns_.clear();
    long_.clear();
}

void LocalProblem::add(int column)
{
    if (place_[column] >= 0) return;
    // Just a mark against duplicates; number writes the real place once the list is final.
    place_[column] = 0;
    columns_.push_back(column);
}

/// Makes B and f for the columns that are listed.
void LocalProblem::number(std::span<const int> rows)
{
    for (std::size_t k = 0; k < columns_.size(); ++k) place_[columns_[k]] = int(k);
    const int own = int(columns_.size());
    // Each long row brings one more equation, behind those of the listed columns.
    B_.columns = own + int(long_.size());
    f_.assign(B_.columns, 0);
    B_.start.assign(1, 0);
    B_.column.clear();
    B_.value.clear();
    auto next_long = long_.begin();
    for (const int row : rows) {
        // long_ has the order of `rows`, so one iterator is enough to find its rows.
        if (next_long != long_.end() && next_long->row == row) {
            for (int k = 0; k < own; ++k)
                if (next_long->value[k] != 0) B_.add(k, next_long->value[k]);
            for (std::size_t k = 0; k < next_long->joined.size(); ++k) B_.add(own + int(k), next_long->joined[k]);
            ++next_long;
        } else if (A_.rows.end(row) - A_.rows.first(row) > longest_) {
            for_common_columns(A_.rows, row, columns_, [&](int entry, int place) { B_.add(place, A_.values[entry]); });
        } else {
            for (int k = A_.rows.first(row), end = A_.rows.end(row); k < end; ++k)
                if (const int place = place_[A_.rows.index[k]]; place >= 0) B_.add(place, A_.values[k]);
        }
        // Runs for empty rows too, so that row k of B stays the k-th unknown.
        end_row(B_);
    }
}

void LocalProblem::pose(std::span<const int> rows, int first, int end, std::span<const int> aims)
{
    constexpr std::size_t most_long_rows = 64;          // more of them would cost more than they save
    clear();
    // The products in join begin at the first column of a row, so they fit only a range that
    // begins at 0.
    if (first == 0)
        for (const int row : rows)
            if (A_.rows.end(row) - A_.rows.first(row) > longest_) long_.push_back({row, {}, {}});
    if (long_.size() > most_long_rows) long_.clear();
    auto next_long = long_.begin();
    for (const int row : rows) {
        if (next_long != long_.end() && next_long->row == row) {
            ++next_long;
            // A long row lists only its columns among the aims. f has to be 0 in its other
            // columns, since join keeps just their products.
            for_common_columns(A_.rows, row, aims, [&](int, int k) { if (aims[k] < end) add(aims[k]); });
            continue;
        }
        for (int k = A_.rows.first(row); k < A_.rows.end(row) && A_.rows.index[k] < end; ++k)
            if (A_.rows.index[k] >= first) add(A_.rows.index[k]);
    }
    std::sort(columns_.begin(), columns_.end());
    // join needs the sorted list, and number needs what join leaves in long_. With 40 listed
    // columns and two long rows that have 500 and 300 others, equations_ is 540, while B has only
    // 42 columns.
    equations_ = int(columns_.size()) + join(end);
    number(rows);
}

/// The other columns of the long rows, where f is 0, become the triangle L for which L Lᵀ has the products of these rows there: that
/// changes no length of A(J, Q)ᵀ x. Returns how many columns the row with most of them has there.
int LocalProblem::join(int end)
{
    constexpr long double rounding = 1e-17L;
    int most = 0;
    for (std::size_t i = 0; i < long_.size(); ++i) {
        LongRow& own = long_[i];
        own.value.assign(columns_.size(), 0);
        const int* const index = A_.rows.index + A_.rows.first(own.row);
        int others = int(std::lower_bound(index, A_.rows.index + A_.rows.end(own.row), end) - index);
        for_common_columns(A_.rows, own.row, columns_, [&](int entry, int place) {
            own.value[place] = A_.values[entry];
            --others;
        });
        most = std::max(most, others);
        // A Cholesky factorization, row by row. If two long rows are (3, 4) and (4, 3) in the
        // other columns, their products 25, 24 and 25 give L the rows (5) and (4.8, 1.4).
        for (std::size_t j = 0; j <= i; ++j) {
            const LongRow& other = long_[j];
            const long double all = products_(A_, own.row, other.row, end);
            // What remains of the product after the listed columns, which B holds themselves, and
            // after the earlier columns of L.
            long double rest = all;
            for (std::size_t k = 0; k < columns_.size(); ++k) rest -= (long double)(own.value[k]) * other.value[k];
            for (std::size_t k = 0; k < j; ++k) rest -= (long double)(own.joined[k]) * other.joined[k];
            if (others == 0) own.joined.push_back(0);
            else if (j == i) own.joined.push_back(rest <= rounding * all ? 0 : double(std::sqrt(rest)));
            else own.joined.push_back(other.joined[j] > 0 ? double(rest / other.joined[j]) : 0);
        }
    }
    return most;
}

// Equations and unknowns are the same rows. long_ stays empty after clear, so B gets no joined
// columns and is square.
void LocalProblem::pose_square(std::span<const int> rows)
{
    clear();
    columns_.assign(rows.begin(), rows.end());
    equations_ = int(columns_.size());
    number(rows);
}

/// Gives the unknowns units in which their largest coefficients are 1. Sizes shall neither decide about the rank nor cost steps.
std::vector<double> LocalProblem::equalize()
{
    std::vector<double> size = largest_moduli<double>(B_, Side::rows);
    for (int k = 0; k < B_.rows(); ++k) {
        // Callers divide the solution by these sizes, so an unknown without coefficients needs a
        // 1.
        if (size[k] == 0) size[k] = 1;
        for (int entry = B_.start[k]; entry < B_.start[k + 1]; ++entry) B_.value[entry] /= size[k];
    }
    return size;
}

void LocalProblem::solve_densely(std::span<double> x)
{
    // B has a row for each unknown, so below each of its rows becomes a column of the dense
    // matrix. B and f are both overwritten on the way: pose again before another solve.
    const int equations = B_.columns, unknowns = B_.rows();
    if (equations == 0 || unknowns == 0) return;
    dense_.assign(std::size_t(equations) * unknowns, 0);
    const std::vector<double> size = equalize();
    Entries<double>(B_).each([&](int k, int place, double value) { dense_[std::size_t(k) * equations + place] = value; });
    // dgelsy reads the right-hand side from f and returns the solution there, so f needs room for
    // the longer of the two.
    f_.resize(std::max(equations, unknowns));
    std::vector<int> order(unknowns);
    int rank = 0, info = 0;
    const std::size_t least = std::size_t(equations) + 1 + 64 + 67 * std::size_t(unknowns);
    if (work_.size() < least) work_.resize(least);
    keep_room_for_blas();
    call(dgelsy_, equations, unknowns, 1, dense_.data(), equations, f_.data(), int(f_.size()), order.data(), 1e-14, &rank, work_.data(),
         int(work_.size()), &info);
    // On failure x stays as the caller left it.
    if (info != 0) return;
    for (int k = 0; k < unknowns; ++k) x[k] = f_[k] / size[k];
}

void LocalProblem::solve_by_lsqr(double tolerance, int steps, std::span<double> x)
{
    const std::vector<double> size = equalize();
    lsqr_output_rec output{};
    solve_lsqr(Rectangle(B_, true), x, f_, {0, tolerance, tolerance, 0, unsigned(steps), 0}, output);
    // Back to the units of A: a coefficient of 200 was scaled to 1, so a solution of 3 means
    // 0.015.
    for (std::size_t k = 0; k < x.size(); ++k) x[k] /= size[k];
}

// Needs a square B, as pose_square makes it. The preconditioner is built from B anew in each call.
void LocalProblem::solve_by_gmres(std::span<double> x)
{
    if (B_.column.empty()) return;
    const log::Level silence(0);
    const OwnedPreconditioner M = new_inner<NeighbourLdl>(view(B_), {.drop = 1e-6, .least_pivot = 1e-8, .fill = 5});
    Options options;
    options.tolerance = 1e-5;
    options.steps = 50;
    options.is_inner = true;
    solve_gmres<double>(Entries<double>(B_), x, f_, M.get(), options);
}

void LocalProblem::solve_exactly(std::span<double> x)
{
    if (B_.column.empty()) return;
    // Only the upper triangle goes into the factor, so B has to be symmetric.
    const Sparse<double> triangle = upper<double>(B_);
    ExactFactor<double>(triangle, 1).solve(f_.data(), x.data());
}

} // namespace vx
