#include "krylov/direct.h"

#include <algorithm>
#include <numeric>

#include "base/error.h"
#include "base/threads.h"
#include "base/vector.h"
#include "factor/summary.h"
#include "solve/good_factor.h"
#include "solve/refine.h"
#include "solve/signs.h"
#include "sparse/values.h"

namespace vx {

namespace {

/// Whether the diagonal of a real symmetric matrix is positive. Pivots are right then, however small they are.
bool has_positive_diagonal(const Matrix& matrix)
{
    if (!is_symmetric(matrix.type) || is_complex(matrix.type)) return false;
    const Rows& rows = matrix.rows;                     // of callers, too, who count from 1
    for (int i = 0; i < rows.n; ++i) {
        const int* const end = rows.index + rows.end(i);
        const int* const own = std::find(rows.index + rows.first(i), end, i + rows.base);       // mostly the first one
        if (own == end || !(matrix.values[own - rows.index] > 0)) return false;
    }
    return true;
}

FactorOptions options_for(const Matrix& matrix)
{
    if (!is_symmetric(matrix.type)) return {.perturbation = 12};
    if (largest_off_diagonal(matrix) == 0) return {.perturbation = 0};      // pivots are entries then, in any unit
    return {.perturbation = has_positive_diagonal(matrix) ? 13 : 8, .pairs = true};
}

/// Whether an upper triangle with short rows can be eliminated as it stands, since that fills new places in a few rows at most: a band, above all. No
/// order makes a much smaller factor then, and to look for one takes several times as long as all the rest.
bool is_in_order(const Rows& rows)
{
    constexpr int longest = 16, few = 10;
    int filled = 0;
    std::vector<int> reached(rows.n, -1);               // by which row, through the next one that it updates
    for (int i = 0; i < rows.n; ++i) {
        int next = rows.n;
        for (int k = rows.first(i); k < rows.end(i); ++k)
            if (rows.column(k) > i) next = std::min(next, rows.column(k));
        if (next == rows.n) continue;
        if (rows.end(next) - rows.first(next) > longest) return false;
        reached[next] = i;
        for (int k = rows.first(next); k < rows.end(next); ++k) reached[rows.column(k)] = i;
        for (int k = rows.first(i); k < rows.end(i); ++k)
            filled += rows.column(k) > i && reached[rows.column(k)] != i;
        if (filled > few) return false;
    }
    return true;
}

} // namespace

DirectSolver::DirectSolver(const Matrix& matrix, bool matches, int threads) : threads_(threads < 1 ? allowed_threads() : threads)
{
    std::vector<int> given;
    if (!matches && has_positive_diagonal(matrix) && is_in_order(matrix.rows)) {
        given.resize(matrix.rows.n);
        std::iota(given.begin(), given.end(), 1);
    }
    const Plan plan{.type = matrix.type,
                    .threads = threads_,
                    .matching = matches ? Plan::Matching::pairs : Plan::Matching::none,
                    .prefers_diagonal = matches && is_general(matrix.type),
                    .scaling = matches,
                    .caller_order = !given.empty()};
    analysis_ = analyse(matrix, plan, given.data());
}

/// The quick way, where a matrix seems to be positive definite as the last one was.
bool DirectSolver::factorize_definite(const Matrix& matrix)
{
    if (!seems_definite_ || !has_positive_diagonal(matrix)) return false;
    const Matrix definite{MatrixType::real_positive, matrix.rows, matrix.values};
    try {
        make_factor({.analysis = *analysis_, .matrix = definite, .options = {}, .scaling = nullptr, .threads = threads_}, {}, *factor_);
    } catch (const Failure& failure) {
        if (failure.kind != ErrorClass::numerical) throw;
        return seems_definite_ = false;
    }
    factor_->summary.positive = matrix.rows.n;
    return true;
}

void DirectSolver::factorize(const Matrix& matrix)
{
    if (!factor_) factor_ = std::make_shared<Factor>();
    if (factorize_definite(matrix)) return;
    const auto make = [&] {
        const auto scaling = adapt(analysis_->scaling, matrix, analysis_->plan);
        const Job job{.analysis = *analysis_, .matrix = matrix, .options = options_for(matrix), .scaling = scaling, .threads = threads_};
        return make_factor(job, {}, *factor_);
    };
    while (!make()) {
        analysis_ = analyse_anew(matrix, *analysis_, std::move(factor_));
        factor_ = std::make_shared<Factor>();
    }
    mend_inertia(matrix, *analysis_, *factor_, threads_);
    seems_definite_ = factor_->summary.negative == 0 && factor_->summary.perturbed == 0;
}

bool DirectSolver::reconsider(const Matrix& matrix, bool is_far_off)
{
    if (!factor_) return false;
    if (is_positive(factor_->type)) seems_definite_ = false;
    else if (is_far_off && has_old_matching(*analysis_, *factor_)) analysis_ = analyse_anew(matrix, *analysis_, std::move(factor_));
    else return false;
    factor_ = nullptr;
    return true;
}

bool DirectSolver::solve(const double* b, double* x, int columns, bool transposed) const
{
    vx::solve(*analysis_, *factor_, {.transposed = transposed, .threads = threads_}, columns, b, x);
    return is_finite(std::int64_t(analysis_->n) * columns * parts(factor_->type), x);
}

bool DirectSolver::solve_refined(const Matrix& matrix, const double* b, double* x, int columns) const
{
    return !vx::solve_refined(matrix, *analysis_, *factor_, {.threads = threads_}, {}, columns, b, x).failed;
}

Determinant DirectSolver::determinant() const { return vx::determinant(*analysis_, *factor_); }

double DirectSolver::bytes() const { return double(factor_bytes(*analysis_, analysis_->plan.type, {})); }

} // namespace vx
