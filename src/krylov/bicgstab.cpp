#include "krylov/progress.h"

namespace vx {

namespace {

/// What the log says before the first step.
template <class T> void log_start(std::span<const T> x, const std::vector<T>& r, double r_norm, double rhs_norm, const Options& options)
{
    log::status("Initial solution x:");
    log_vector(x);
    log::status("Vector initial r:");
    log_vector(std::span<const T>(r));
    log::status("Initial residual: %e", r_norm);
    log::status("Norm of RHS:      %e", rhs_norm == 0 ? 1 : rhs_norm);
    log::status("[BICGSTAB process with tolerance %.3e and non_improvement %d]", options.tolerance, options.patience);
}

} // namespace

template <class T> Outcome solve_bicgstab(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options)
{
    const auto n = std::int64_t(b.size());
    Progress<T> progress("BICGSTAB", options, A, x, b);
    const double rhs_norm = progress.rhs_norm();
    log::status("[BICGSTAB solving (%s prec.)...]", name_of(M));
    log_rules(options);

    std::vector<T> r(n);
    find_residual<T>(A, x, b, r);                                       // r = b - A x
    double r_norm = norm(r);
    log_start<T>(x, r, r_norm, rhs_norm, options);
    if ((progress.begin(r_norm) && !optimiser()) || r_norm == 0) return progress.end(1, solved);
    if (options.steps <= 0) return progress.end(1, no_steps_left);

    std::vector<T> r0, p(n), v(n), t(n), p_hat(n), s_hat(n);
    T rho, rho_old, alpha, omega;
    const auto begin = [&] {
        r0 = shadow(r);
        rho = dot(r0, r);                                               // ρ = r̂·r
        rho_old = omega = 1;
        alpha = 0;                                                      // there is no direction yet
        std::ranges::fill(p, T(0));
        std::ranges::fill(v, T(0));
    };
    begin();
    Status status = going_on;
    // Whether the method is at its end. If it is to begin anew, it does.
    const auto ends = [&](Status judged) {
        status = judged;
        if (status != beginning_anew) return status <= solved;
        r = progress.rest();
        begin();
        return false;
    };
    const auto ends_broken = [&](const char* why, Status broken) {
        LOG_DEBUG("%s", why);
        return ends(progress.judge_breakdown(broken));
    };
    for (int i = 1; i <= options.steps; ++i) {
        if (is_useless(rho)) {
            if (ends_broken("Rho zero.", broken_down_early)) return progress.end(i, status);
            continue;
        }
        const T beta = rho / rho_old * (alpha / omega);
        for_each_index(n, [&, beta, omega](std::int64_t k) { p[k] = r[k] + beta * (p[k] - omega * v[k]); });     // p = r + β (p - ω v)
        precondition<T>(M, p, p_hat);                                   // p̂ = M⁻¹ p
        A.multiply(p_hat, v);                                           // v = A p̂
        alpha = rho / dot(r0, v);                                       // α = ρ / r̂·v
        if (is_useless(alpha)) {
            if (ends_broken("Rho zero.", broken_down)) return progress.end(i, status);
            continue;
        }
        r_norm = std::sqrt(sum(n, [&, alpha](std::int64_t k) {          // r = r - α v, half a step
            r[k] -= alpha * v[k];
            return std::norm(r[k]);
        }));
        bool done = progress.step(r_norm);
        if (const OptimiserCallback decides = optimiser()) {
            done = decides(int(n), reinterpret_cast<double*>(x.data()), reinterpret_cast<double*>(r.data()), i, rhs_norm, r_norm) != 0;
            log::status("[BICGSTAB rel_res_norm_prev %e rel_res_norm  %e ]", progress.best(), progress.last());
        }
        T missing = alpha;                                              // what x is still to get of p̂
        if (done || r_norm == 0) {
            for_each_index(n, [&, alpha](std::int64_t k) { x[k] += alpha * p_hat[k]; });    // x = x + α p̂
            missing = 0;
            if (ends(optimiser() ? solved : progress.judge(r_norm))) return progress.end(i, status);
            if (status == beginning_anew) continue;
        }

        precondition<T>(M, r, s_hat);                                   // ŝ = M⁻¹ r
        A.multiply(s_hat, t);                                           // t = A ŝ
        const auto sums = sum(n, [&](std::int64_t k) { return Sums<T, 2>{{conjugate(t[k]) * r[k], std::norm(t[k])}}; });
        omega = sums[0] / sums[1];                                      // ω = t·r / t·t
        if (is_useless(omega)) {
            if (ends_broken("Omega zero.", broken_down)) return progress.end(i, status);
            continue;
        }
        rho_old = rho;
        rho = sum(n, [&, missing, omega](std::int64_t k) {
            x[k] += missing * p_hat[k] + omega * s_hat[k];              // x = x + α p̂ + ω ŝ
            r[k] -= omega * t[k];                                       // r = r - ω t
            return r0[k] * r[k];
        });
        if (!optimiser() && progress.gives_up(progress.last())) return progress.end(i, stagnated);
        log::status("[BICGSTAB step %3d,  rel.res.: %.3e,  rate: %2.3f]", i, progress.last(), progress.last() / progress.best());
    }
    return progress.end(options.steps + 1, no_steps_left);
}

template Outcome solve_bicgstab(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&);
template Outcome solve_bicgstab(const Operator<Complex>&, std::span<Complex>, std::span<const Complex>, precon*, const Options&);

} // namespace vx
