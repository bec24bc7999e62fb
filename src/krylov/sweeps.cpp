#include "krylov/sweeps.h"

#include <cstdio>

#include "krylov/progress.h"
#include "krylov/rounds.h"

namespace vx {

namespace {

/// One equation; rest is b_i without what other rows of a triangle know about.
void relax(const Entries<double>& A, std::span<double> x, int i, double rest, double omega)
{
    double inverse = 0, before = 0, behind = 0;         // two sums: next to nothing has to wait for the unknown found last
    for (int k = A.rows.first(i), end = A.rows.end(i); k < end; ++k) {
        const int j = A.rows.index[k];
        if (j < i) before += A.values[k] * x[j];
        else if (j > i) behind += A.values[k] * x[j];
        else inverse = A.values[k] == 0 ? 1 : 1 / A.values[k];
    }
    const double found = (rest - behind - before) * inverse;
    x[i] = omega == 1 ? found : (1 - omega) * x[i] + omega * found;
}

/// What row i of a triangle adds to the sums of later rows.
void pass_on(const Entries<double>& A, std::span<const double> x, int i, std::vector<double>& sums)
{
    for (int k = A.rows.first(i), end = A.rows.end(i); k < end; ++k)
        if (const int j = A.rows.index[k]; j != i) sums[j] += A.values[k] * x[i];
}

} // namespace

void sweep_forward(const Entries<double>& A, std::span<double> x, std::span<const double> b, int first, int end, double omega)
{
    std::vector<double> sums(A.triangle ? x.size() : 0);
    for (int i = 0; A.triangle && i < first; ++i) pass_on(A, x, i, sums);
    for (int i = first; i < end; ++i) {
        relax(A, x, i, A.triangle ? b[i] - sums[i] : b[i], omega);
        if (A.triangle) pass_on(A, x, i, sums);
    }
}

void sweep_back(const Entries<double>& A, std::span<double> x, std::span<const double> b, double omega)
{
    std::vector<double> sums(A.triangle ? x.size() : 0);
    for (int i = 0; A.triangle && i < A.rows.n; ++i) pass_on(A, x, i, sums);
    for (int i = A.rows.n; i-- > 0;) relax(A, x, i, A.triangle ? b[i] - sums[i] : b[i], omega);
}

Outcome solve_gauss_seidel(const Entries<double>& A, std::span<double> x, std::span<const double> b, const Options& options)
{
    Progress<double> progress("GS", options, x, norm(b));
    std::vector<double> r(b.size());
    find_residual<double>(A, x, b, r);
    progress.begin(norm(r));
    Rounds rounds;
    for (int k = 1;; ++k) {
        sweep_forward(A, x, b, 0, A.rows.n);
        find_residual<double>(A, x, b, r);
        const double length = norm(r);
        progress.step(length);
        std::printf("[GS step %3d, res.: %e, rate: %e] \n", k, length, progress.rate());
        if (length <= options.tolerance) return progress.end(k, solved);
        if (!std::isfinite(length)) return progress.end(k, broken_down);
        if (rounds.length(x) > 0) return progress.end(k, stagnated);
        if (k >= options.steps) return progress.end(k, no_steps_left);
    }
}

} // namespace vx
