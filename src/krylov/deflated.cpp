#include <numeric>
#include <string>

#include "dense/blas.h"
#include "krylov/progress.h"
#include "solve/arnoldi.h"

namespace vx {

namespace {

using Columns = std::vector<std::vector<double>>;       // a small dense matrix

/// Adds a direction to an orthonormal basis. False when it is no new one.
bool join(Columns& P, std::vector<double> v)
{
    const double before = norm(v);
    for (int pass = 0; pass < 2; ++pass)
        for (const std::vector<double>& p : P) {
            const double h = dot(p, v);
            for (std::size_t i = 0; i < v.size(); ++i) v[i] -= h * p[i];
        }
    const double after = norm(v);
    if (!(after > 1e-14 * before)) return false;
    for (double& value : v) value /= after;
    P.push_back(std::move(v));
    return true;
}

/// What the next cycle keeps of a basis with A V = V H: the harmonic Ritz vectors of the smallest values, `wanted` or one less, and
/// p, which is orthogonal to the columns of H. Empty when that can't be had.
Columns kept_space(const Columns& H, const std::vector<double>& p, int wanted)
{
    const SerialBlas one_thread;
    const int m = int(H.size());
    std::vector<double> projected(std::size_t(m) * m), vectors(projected.size()), real(m), imaginary(m);
    for (int j = 0; j < m; ++j) std::copy_n(H[j].begin(), std::min<std::size_t>(m, H[j].size()), &projected[std::size_t(j) * m]);
    for (int i = 0; i < m; ++i) projected[std::size_t(m - 1) * m + i] -= H[m - 1][m] / p[m] * p[i];
    if (!std::all_of(projected.begin(), projected.end(), [](double value) { return std::isfinite(value); })) return {};
    if (geev({projected.data(), m, m, m}, real.data(), imaginary.data(), {vectors.data(), m, m, m}) != 0) return {};

    std::vector<int> order(m);
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(),        // pairs stay together
                     [&](int i, int j) { return std::hypot(real[i], imaginary[i]) < std::hypot(real[j], imaginary[j]); });
    const int kept = imaginary[order[wanted - 1]] > 0 ? wanted - 1 : wanted;
    Columns P;
    for (int j = 0; j < kept; ++j) {
        std::vector<double> v(m + 1);
        std::copy_n(&vectors[std::size_t(order[j]) * m], m, v.begin());
        if (!join(P, std::move(v))) return {};
    }
    if (kept == 0 || !join(P, p)) return {};
    return P;
}

/// The first columns of V become V P; rows are taken in pieces that fit into the cache.
void combine(Columns& V, const Columns& P)
{
    constexpr std::size_t piece = 256;
    Columns rows(P.size(), std::vector<double>(piece));
    for (std::size_t first = 0, n = V[0].size(); first < n; first += piece) {
        const std::size_t count = std::min(piece, n - first);
        for (std::size_t j = 0; j < P.size(); ++j) {
            std::fill(rows[j].begin(), rows[j].end(), 0);
            for (std::size_t i = 0; i < P[j].size(); ++i)
                for (std::size_t k = 0; k < count; ++k) rows[j][k] += P[j][i] * V[i][first + k];
        }
        for (std::size_t j = 0; j < P.size(); ++j) std::copy_n(rows[j].begin(), count, &V[j][first]);
    }
}

/// Pᵀ H P without the last column
Columns projected(const Columns& H, const Columns& P)
{
    Columns result(P.size() - 1, std::vector<double>(P.size()));
    for (std::size_t j = 0; j < result.size(); ++j) {
        std::vector<double> image(P[j].size());
        for (std::size_t k = 0; k < H.size(); ++k)
            for (std::size_t i = 0; i < H[k].size(); ++i) image[i] += P[j][k] * H[k][i];
        for (std::size_t i = 0; i < P.size(); ++i) result[j][i] = dot(P[i], image);
    }
    return result;
}

} // namespace

Outcome solve_gmresdr(const Operator<double>& A, std::span<double> x, std::span<const double> b, precon* M, const Options& options)
{
    const int m = std::max(options.restart, 1), wanted = std::min(20, m - 2);
    const std::string title = "GMRESDR (" + std::to_string(m) + ")";
    log::status("[GMRESRD (%d) solving...]", m);
    log_rules(options, "     ", "\n");
    Progress<double> progress(title.c_str(), options, A, x, b);
    std::vector<double> r(b.size()), z(b.size());
    find_residual<double>(A, x, b, r);                                  // r = b - A x
    double r_norm = norm(r);
    log::status("Preconditioned residual:    %e", r_norm);
    log::status("Norm of RHS:                %e", progress.rhs_norm());
    if (progress.begin(r_norm)) return progress.end(0, solved);
    if (options.steps < 0) return progress.end(0, no_steps_left);

    Columns V(1), H;                                                    // A M⁻¹ V = V H
    SmallProblem<double> problem;                                       // min ‖Vᵀr - H y‖
    std::vector<double> trial(b.size());
    const auto correct = [&] {                                          // x + M⁻¹ V y
        std::fill(r.begin(), r.end(), 0);
        add_combination<double>(V, problem.solution(), r);
        precondition<double>(M, r, z);
        for_each_index(std::int64_t(x.size()), [&](std::int64_t i) { trial[i] = x[i] + z[i]; });
    };
    const auto begin = [&] {
        H.clear();
        problem.begin({r_norm});
        normalize(r, r_norm, V[0]);
    };
    begin();
    for (int step = 1;; ++step) {
        const int j = int(H.size());
        precondition<double>(M, V[j], z);
        if (int(V.size()) < j + 2) V.resize(j + 2);
        V[j + 1].resize(b.size());
        A.multiply(z, V[j + 1]);                                        // v = A M⁻¹ v
        std::vector<double> h(j + 2);
        orthogonalize(V, j + 1, V[j + 1], h);
        orthogonalize(V, j + 1, V[j + 1], h);
        const double length = h[j + 1] = remainder(V[j + 1], h);
        const bool is_new = problem.add(h), small = is_new && progress.step(problem.residual());
        if (!is_new || small || step >= options.steps) {
            correct();
            Status status = !is_new ? broken_down : small ? progress.judge(trial, problem.residual()) : no_steps_left;
            if (status > solved && step >= options.steps) status = no_steps_left;
            if (status != going_on && (status != stagnated || progress.is_better())) std::ranges::copy(trial, x.begin());
            if (status <= solved) return progress.end(step, status);
            if (status == beginning_anew) {
                r = progress.rest();
                r_norm = norm(r);
                begin();
                continue;
            }
        }
        log::status("[GMRESDR step %3d,  rel.res.: %.3e,  rate: %2.3f]", step, progress.last(), progress.rate());
        normalize(V[j + 1], length, V[j + 1]);
        H.push_back(std::move(h));
        if (int(H.size()) < m) continue;

        correct();
        std::ranges::copy(trial, x.begin());
        if (progress.is_solved(x)) return progress.end(step, solved);
        r = progress.rest();
        const double before = std::exchange(r_norm, norm(r));
        if (!(r_norm < before)) return progress.end(step, stagnated);
        const Columns P = wanted > 0 ? kept_space(H, problem.complement(), wanted) : Columns();
        if (P.empty()) {
            begin();
            continue;
        }
        combine(V, P);
        H = projected(H, P);
        std::vector<double> g;
        for (std::size_t i = 0; i < P.size(); ++i) g.push_back(dot(V[i], r));
        problem.begin(std::move(g));
        if (!std::all_of(H.begin(), H.end(), [&](const std::vector<double>& h) { return problem.add(h); })) begin();
    }
}

} // namespace vx
