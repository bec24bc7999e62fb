#include "krylov/sweeps.h"

#include <cstdio>

#include "krylov/progress.h"
#include "krylov/rounds.h"
#include "sparse/elementwise.h"

namespace vx {

namespace {

/// Equation i of a matrix with both triangles.
void relax(const Entries<double>& A, std::span<double> x, std::span<const double> b, int i, double omega)
{
    double inverse = 0, before = 0, behind = 0;         // two sums: next to nothing has to wait for the unknown found last
    for (int k = A.rows.first(i), end = A.rows.end(i); k < end; ++k) {
        const int j = A.rows.index[k];
        if (j < i) before += A.values[k] * x[j];
        else if (j > i) behind += A.values[k] * x[j];
        else inverse = A.values[k] == 0 ? 1 : 1 / A.values[k];
    }
    const double found = (b[i] - behind - before) * inverse;
    x[i] = omega == 1 ? found : (1 - omega) * x[i] + omega * found;
}

// Symmetric matrices that are stored as triangles. lower: what columns before the diagonal add up to in each row, L x.

enum class Way { from_zero, forward, back };

/// Equation i from what its row and lower know. Going back, the unknown found last comes last: all other products are ready then.
template <Way way> INLINE double relaxed(const Entries<double>& A, const double* x, int i, double rest, double omega)
{
    const int first = A.rows.first(i), end = A.rows.end(i);
    int own = first;                    // the diagonal entry, mostly the first one
    while (own < end && A.rows.index[own] != i) ++own;
    const double inverse = own == end ? 0 : A.values[own] == 0 ? 1 : 1 / A.values[own];
    const auto subtract = [&](int k) INLINED {
        if (k != own) rest = add_product(-A.values[k], x[A.rows.index[k]], rest);
    };
    if (way == Way::forward)
        for (int k = first; k < end; ++k) subtract(k);
    else if (way == Way::back)
        for (int k = end; k-- > first;) subtract(k);
    return omega == 1 ? rest * inverse : (1 - omega) * x[i] + omega * rest * inverse;
}

/// lower := lower + own times column i below the diagonal
INLINE void pass_on(const Entries<double>& A, int i, double own, double* lower)
{
    for (int k = A.rows.first(i), end = A.rows.end(i); k < end; ++k)
        if (const int j = A.rows.index[k]; j != i) lower[j] = add_product(A.values[k], own, lower[j]);
}

/// Rows first .. end-1; lower has L x for the new x behind them.
template <Way way>
VECTORIZED void triangle_forward(const Entries<double>& A, double* x, const double* b, int first, int end, double omega, double* lower)
{
    for (int i = first; i < end; ++i) {
        x[i] = relaxed<way>(A, x, i, b[i] - lower[i], omega);
        pass_on(A, i, x[i], lower);
    }
}

/// lower is that of x. It becomes the residual b - A x of the new one if that is wanted, which takes steps that don't damp.
template <bool residual>
VECTORIZED void triangle_back(const Entries<double>& A, double* x, const double* b, double omega, double* lower)
{
    for (int i = A.rows.n; i-- > 0;) {
        x[i] = relaxed<Way::back>(A, x, i, b[i] - lower[i], omega);
        if (residual) pass_on(A, i, -x[i], lower);
    }
}

/// L x
std::vector<double> lower_product(const Entries<double>& A, std::span<const double> x, int end)
{
    std::vector<double> lower(x.size());
    for (int i = 0; i < end; ++i) pass_on(A, i, x[i], lower.data());
    return lower;
}

} // namespace

void sweep_forward(const Entries<double>& A, std::span<double> x, std::span<const double> b, int first, int end, double omega)
{
    if (A.triangle) return triangle_forward<Way::forward>(A, x.data(), b.data(), first, end, omega, lower_product(A, x, first).data());
    for (int i = first; i < end; ++i) relax(A, x, b, i, omega);
}

void sweep_back(const Entries<double>& A, std::span<double> x, std::span<const double> b, double omega)
{
    if (A.triangle) return triangle_back<false>(A, x.data(), b.data(), omega, lower_product(A, x, A.rows.n).data());
    for (int i = A.rows.n; i-- > 0;) relax(A, x, b, i, omega);
}

void sweep_both_ways(const Entries<double>& A, std::span<double> x, std::span<const double> b, std::vector<double>& r, bool residual)
{
    r.assign(x.size(), 0);
    const bool is_zero = std::all_of(x.begin(), x.end(), [](double value) { return value == 0; });
    (is_zero ? triangle_forward<Way::from_zero> : triangle_forward<Way::forward>)(A, x.data(), b.data(), 0, A.rows.n, 1, r.data());
    (residual ? triangle_back<true> : triangle_back<false>)(A, x.data(), b.data(), 1, r.data());
}

Outcome solve_gauss_seidel(const Entries<double>& A, std::span<double> x, std::span<const double> b, const Options& options)
{
    const Operator<double> product(A);
    Progress<double> progress("GS", options, product, x, b);
    std::vector<double> r(b.size());
    find_residual<double>(A, x, b, r);
    progress.begin(norm(r));
    Rounds rounds;
    for (int k = 1;; ++k) {
        sweep_forward(A, x, b, 0, A.rows.n);
        find_residual<double>(A, x, b, r);
        const double length = norm(r);
        const bool small = progress.step(length);
        std::printf("[GS step %3d, res.: %e, rate: %e] \n", k, length, progress.rate());
        if (small) return progress.end(k, solved);
        if (!std::isfinite(length)) return progress.end(k, broken_down);
        if (rounds.length(x) > 0) return progress.end(k, stagnated);
        if (k >= options.steps) return progress.end(k, no_steps_left);
    }
}

} // namespace vx
