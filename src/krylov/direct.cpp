#include "krylov/direct.h"

#include <algorithm>

#include "base/threads.h"
#include "base/vector.h"
#include "factor/summary.h"
#include "solve/good_factor.h"
#include "solve/refine.h"
#include "solve/signs.h"
#include "sparse/algebra.h"
#include "sparse/values.h"

namespace vx {

namespace {

/// A matrix with a positive diagonal may be definite, and its pivots are right then, however small they are.
FactorOptions options_for(const Matrix& matrix)
{
    if (!is_symmetric(matrix.type)) return {.perturbation = 12};
    const auto is_positive = [](double d) { return d > 0; };
    const Entries<double> A{matrix.rows, matrix.rows.n, true, matrix.values};
    const bool may_be_definite = !is_complex(matrix.type) && std::ranges::all_of(diagonal<double>(A), is_positive);
    return {.perturbation = may_be_definite ? 13 : 8, .pairs = true};
}

} // namespace

DirectSolver::DirectSolver(const Matrix& matrix, bool matches, int threads) : threads_(threads < 1 ? allowed_threads() : threads)
{
    const Plan plan{.type = matrix.type,
                    .threads = threads_,
                    .matching = matches ? Plan::Matching::pairs : Plan::Matching::none,
                    .prefers_diagonal = matches && is_general(matrix.type),
                    .scaling = matches,
                    .widest_supernode = usual_supernode_width(matrix.type)};
    analysis_ = analyse(matrix, plan, nullptr);
}

void DirectSolver::factorize(const Matrix& matrix)
{
    if (!factor_) factor_ = std::make_shared<Factor>();
    const auto make = [&] {
        const auto scaling = adapt(analysis_->scaling, matrix, analysis_->plan);
        const Job job{.analysis = *analysis_, .matrix = matrix, .options = options_for(matrix), .scaling = scaling, .threads = threads_};
        return make_factor(job, {}, *factor_);
    };
    while (!make()) {
        analysis_ = analyse_anew(matrix, *analysis_, nullptr);
        factor_ = std::make_shared<Factor>();
    }
    mend_inertia(matrix, *analysis_, *factor_, threads_);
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
