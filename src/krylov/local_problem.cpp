#include "krylov/local_problem.h"

#include <algorithm>

#include "dense/blas.h"
#include "krylov/exact.h"
#include "krylov/lsqr.h"
#include "krylov/methods.h"

namespace vx {

void LocalProblem::clear()
{
    for (const int column : columns_) place_[column] = -1;
    columns_.clear();
}

/// Makes B and f for the columns that are listed.
void LocalProblem::number(std::span<const int> rows)
{
    for (std::size_t k = 0; k < columns_.size(); ++k) place_[columns_[k]] = int(k);
    f_.assign(columns_.size(), 0);
    B_.columns = int(columns_.size());
    B_.start.assign(1, 0);
    B_.column.clear();
    B_.value.clear();
    for (const int row : rows) {
        for (int k = A_.rows.first(row), end = A_.rows.end(row); k < end; ++k) {
            const int place = place_[A_.rows.index[k]];
            if (place < 0) continue;
            B_.column.push_back(place);
            B_.value.push_back(A_.values[k]);
        }
        end_row(B_);
    }
}

void LocalProblem::pose(std::span<const int> rows, int first, int end)
{
    clear();
    for (const int row : rows)
        for (int k = A_.rows.first(row); k < A_.rows.end(row) && A_.rows.index[k] < end; ++k) {
            const int column = A_.rows.index[k];
            if (column < first || place_[column] >= 0) continue;
            place_[column] = 0;
            columns_.push_back(column);
        }
    std::sort(columns_.begin(), columns_.end());
    number(rows);
}

void LocalProblem::pose_square(std::span<const int> rows)
{
    clear();
    columns_.assign(rows.begin(), rows.end());
    number(rows);
}

void LocalProblem::solve_densely(std::span<double> x)
{
    std::fill(x.begin(), x.end(), 0);
    const int equations = B_.columns, unknowns = B_.rows();
    if (equations == 0 || unknowns == 0) return;
    dense_.assign(std::size_t(equations) * unknowns, 0);
    std::vector<double> size(unknowns);                         // of their columns, which shall not decide about the rank
    Entries<double>(B_).each([&](int k, int, double value) { size[k] = std::max(size[k], std::abs(value)); });
    for (double& s : size) s = s > 0 ? s : 1;
    Entries<double>(B_).each([&](int k, int place, double value) { dense_[std::size_t(k) * equations + place] = value / size[k]; });
    f_.resize(std::max(equations, unknowns));
    std::vector<int> order(unknowns);
    int rank = 0, info = 0;
    const std::size_t least = std::size_t(equations) + 1 + 64 + 67 * std::size_t(unknowns);
    if (work_.size() < least) work_.resize(least);
    call(dgelsy_, equations, unknowns, 1, dense_.data(), equations, f_.data(), int(f_.size()), order.data(), 1e-14, &rank, work_.data(),
         int(work_.size()), &info);
    if (info != 0) return;
    for (int k = 0; k < unknowns; ++k) x[k] = f_[k] / size[k];
}

void LocalProblem::solve_by_lsqr(double tolerance, int steps, std::span<double> x)
{
    lsqr_output_rec output{};
    solve_lsqr(Rectangle(B_, true), x, f_, {0, tolerance, tolerance, 0, unsigned(steps), 0}, output);
}

void LocalProblem::solve_by_gmres(std::span<double> x)
{
    std::fill(x.begin(), x.end(), 0);
    if (B_.column.empty()) return;
    const log::Level silence(0);
    const OwnedPreconditioner M = new_preconditioner("ILDLT_BK");
    std::copy_n(std::array{0, 0, 1, 2, 0}.data(), 5, M->iparam);
    std::copy_n(std::array{1e-6, 1e-8, 5.0}.data(), 3, M->rparam);
    set_up_inner(*M, view(B_));
    Options options;
    options.tolerance = 1e-5;
    options.steps = 50;
    solve_gmres<double>(Entries<double>(B_), x, f_, M.get(), options);
}

void LocalProblem::solve_exactly(std::span<double> x)
{
    std::fill(x.begin(), x.end(), 0);
    if (B_.column.empty()) return;
    const Sparse<double> triangle = upper<double>(B_);
    ExactFactor<double>(triangle, 1).solve(f_.data(), x.data());
}

} // namespace vx
