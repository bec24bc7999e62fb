#include "krylov/progress.h"

namespace vx {

namespace {

/// How the method ended, as its message tells.
enum End { done = 0, limit = 1, rho_zero = 2, beta_zero = 3, gamma_zero = 4, delta_zero = 5, epsilon_zero = 6, xi_zero = 7 };

template <class T> void divide(std::vector<T>& x, double by)
{
    for_each_index(std::int64_t(x.size()), [&x, by](std::int64_t i) { x[i] /= by; });
}

} // namespace

template <class T> Outcome solve_qmr(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options)
{
    require(has_transposed(M), "Preconditioner doesn't support transposed solution.");
    const auto n = std::int64_t(b.size());
    Progress<T> progress("QMR", options, A, x, b);
    log::status("[QMR solving (%s prec.)...]", name_of(M));
    std::vector<T> r(n);
    find_residual<T>(A, x, b, r);                                       // r = b - A x
    const double r_norm = norm(r);
    log::status("Initial residual: %e", r_norm);
    const auto leave = [&](int i, End end, int status) {
        log::status(" QMR status: %d.", end);
        return progress.end(i, status);
    };
    if (progress.begin(r_norm)) return leave(1, done, solved);

    std::vector<T> v, w, y(n), z(n), p(n), q(n), Ap(n), d(n), s(n);
    double rho, xi, theta, gamma;
    T epsilon, eta;
    const auto begin = [&] {
        v = r;
        w = shadow(r);
        precondition<T>(M, v, y);                                       // y = M⁻¹ v
        rho = norm(y);
        xi = norm(w);
        theta = 0;
        gamma = 1;
        epsilon = 0;                                                    // there is no direction yet
        eta = -1;
        for (std::vector<T>* direction : {&p, &q, &d, &s}) std::ranges::fill(*direction, T(0));
    };
    begin();
    int i = 1;
    const auto improve = [&]() -> std::pair<End, Status> {
        for (; i <= options.steps; ++i) {
            if (is_useless(rho)) return {rho_zero, broken_down_early};
            if (is_useless(xi)) return {xi_zero, broken_down};
            divide(v, rho);
            divide(y, rho);
            divide(w, xi);
            const T delta = dot(w, y);                                      // δ = w·y
            if (is_useless(delta)) return {delta_zero, broken_down};
            precondition_transposed<T>(M, w, z);                            // z = M⁻ᵀ w
            const T for_p = epsilon == T(0) ? T(0) : xi * delta / epsilon, for_q = epsilon == T(0) ? T(0) : rho * delta / epsilon;
            for_each_index(n, [&, for_p, for_q](std::int64_t k) {
                p[k] = y[k] - for_p * p[k];                                 // p = y - (ξδ/ε) p
                q[k] = z[k] - for_q * q[k];                                 // q = z - (ρδ/ε) q
            });
            A.multiply(p, Ap);
            epsilon = dot(q, Ap);                                           // ε = q·A p
            if (is_useless(epsilon)) return {epsilon_zero, broken_down};
            const T beta = epsilon / delta;
            if (is_useless(beta)) return {beta_zero, broken_down};
            for_each_index(n, [&, beta](std::int64_t k) { v[k] = Ap[k] - beta * v[k]; });       // v = A p - β v
            precondition<T>(M, v, y);                                       // y = M⁻¹ v
            A.multiply_transposed(q, z);
            for_each_index(n, [&, beta](std::int64_t k) { w[k] = z[k] - beta * w[k]; });        // w = Aᵀ q - β w
            const double rho_before = std::exchange(rho, norm(y)), theta_before = theta, gamma_before = gamma;
            xi = norm(w);
            theta = rho / (gamma_before * std::abs(beta));                  // θ = ρ / γβ
            gamma = 1 / std::sqrt(1 + theta * theta);
            if (is_useless(gamma)) return {gamma_zero, broken_down};
            eta *= -rho_before * gamma * gamma / (beta * gamma_before * gamma_before);
            const double before = theta_before * gamma * theta_before * gamma;
            const double length = std::sqrt(sum(n, [&, eta, before](std::int64_t k) {
                d[k] = eta * p[k] + before * d[k];                          // d = η p + θ²γ² d
                s[k] = eta * Ap[k] + before * s[k];                         // s = A d
                x[k] += d[k];
                r[k] -= s[k];
                return std::norm(r[k]);
            }));
            if (progress.step(length)) {
                const Status status = progress.judge(length);
                if (status <= solved) return {done, status};
                if (status == beginning_anew) {
                    r = progress.rest();
                    begin();
                }
            }
            if (progress.gives_up(length)) return {done, stagnated};
            log::status("[QMR step %3d,  rel.res.: %.3e,  rate: %2.3f]", i, progress.last(), progress.rate());
        }
        return {limit, no_steps_left};
    };
    for (;;) {
        const auto [end, broken] = improve();
        if (end <= limit) return leave(i, end, broken);
        const Status status = progress.judge_breakdown(broken);
        if (status <= solved) return leave(i, status == solved ? done : end, status);
        r = progress.rest();
        begin();
    }
}

template Outcome solve_qmr(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&);
template Outcome solve_qmr(const Operator<Complex>&, std::span<Complex>, std::span<const Complex>, precon*, const Options&);

} // namespace vx
