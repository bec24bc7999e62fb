#include "krylov/progress.h"

namespace vx {

namespace {

/// Whether M⁻¹ b, with this residual, is good enough to be the answer.
bool is_answer(const Options& options, double rhs_norm, double residual)
{
    if (options.steps == 0) return true;
    switch (options.criterion) {
    case 0: return residual / rhs_norm < options.tolerance;
    case 1: return residual < options.tolerance;
    case 2: return residual < options.tolerance * residual;
    }
    return false;
}

template <class T> void log_start(std::span<const T> x, const std::vector<T>& r, const std::vector<T>& t, double rhs_norm, double r_norm)
{
    if (log::level() < 1) return;
    const auto largest = [](const std::vector<T>& v) {
        double result = 0;
        for (const T value : v) result = std::max(result, std::abs(value));
        return result;
    };
    log::status("Initial solution x:");
    log_vector(x);
    log::status("Vector initial r:");
    log_vector(std::span<const T>(r));
    log::status("Norm of s:\t   %e", r_norm);
    log::status("Norm of t:\t   %e", norm(t));
    log::status("Inf Norm of s:\t   %e", largest(r));
    log::status("Inf Norm of t:\t   %e", largest(t));
    log::status("Initial residual: %e", r_norm);
    log::status("Norm of RHS:\t   %e", rhs_norm);
    log::status("Rel Residual Norm %e", r_norm / rhs_norm);
}

} // namespace

template <class T> Outcome solve_sqmr(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options)
{
    const auto n = std::int64_t(b.size());
    const double rhs_norm = norm(b);
    Progress<T> progress("SQMR", options, x, rhs_norm);
    if (rhs_norm == 0) {
        log::status("Zero right hand side");
        log::status("Norm of RHS:          %e", rhs_norm);
        std::fill(x.begin(), x.end(), T(0));
        progress.keep();
        return {};
    }

    std::vector<T> r(n), t(n), q(n), v(n), rest(n);
    precondition<T>(M, b, t);                                           // t = M⁻¹ b
    find_residual<T>(A, t, b, rest);                                    // rest = b - A t
    double rest_norm = norm(rest);
    log::status("[SQMR] Accuracy after first solution with preconditioner: %e", rest_norm / rhs_norm);
    const auto ask = [&](T* x, int k) {
        return optimiser()(int(n), reinterpret_cast<double*>(x), reinterpret_cast<double*>(rest.data()), k, rhs_norm, rest_norm) != 0;
    };
    if (optimiser() ? ask(t.data(), 0) || options.steps == 0 : is_answer(options, rhs_norm, rest_norm)) {
        std::copy(t.begin(), t.end(), x.begin());
        progress.keep();
        return {0, rest_norm / rhs_norm, solved};
    }

    find_residual<T>(A, x, b, r);                                       // r = b - A x
    double r_norm = norm(r);
    if (r_norm <= rhs_norm) precondition<T>(M, r, t);                   // t = M⁻¹ r
    else {
        log::status("Initial residual is too large, set starting point to zero");
        log::status("[SQMR restart)...]");
        std::fill(x.begin(), x.end(), T(0));
        std::copy(b.begin(), b.end(), r.begin());                       // t fits already
        r_norm = rhs_norm;
    }
    log_start<T>(x, r, t, rhs_norm, r_norm);
    if (progress.begin(r_norm); r_norm == 0) {
        log::status("The solution is already correct");
        progress.keep();
        return {};
    }
    log::iteration("[SQMR process with tol %.3e and non_improvement %d]", options.tolerance, options.patience);

    q = t;
    rest = r;
    std::vector<T> d(n), Ad(n);
    double tau = norm(t), theta2 = 1;
    T rho = dot(r, q);
    Rates<25> rates;
    int status = solved, k = 1;
    for (; k <= options.steps; ++k) {
        if (is_useless(rho)) {
            log::status("SQMR convergence error (rho is zero)  Exitus");
            status = broken_down_early;
            break;
        }
        A.multiply(q, v);                                               // v = A q
        const T sigma = dot(q, v);                                      // σ = qᵀv
        if (is_useless(sigma)) {
            status = broken_down;
            break;
        }
        const T alpha = rho / sigma;
        for_each_index(n, [&, alpha](std::int64_t i) { r[i] -= alpha * v[i]; });            // r = r - α v
        precondition<T>(M, r, t);                                       // t = M⁻¹ r
        const auto sums = sum(n, [&](std::int64_t i) { return Sums<T, 2>{{std::norm(t[i]), r[i] * t[i]}}; });
        const double theta = std::sqrt(std::real(sums[0])) / tau;       // θ = ‖t‖ / τ
        const double c2 = 1 / (1 + theta * theta);
        tau *= theta * std::sqrt(c2);
        const T beta = sums[1] / rho, now = c2 * alpha;
        const double before = c2 * theta2;
        rest_norm = std::sqrt(sum(n, [&, now, before, beta](std::int64_t i) {
            d[i] = now * q[i] + before * d[i];                          // d = c²α q + c²θ² d
            Ad[i] = now * v[i] + before * Ad[i];
            x[i] += d[i];
            rest[i] -= Ad[i];
            q[i] = t[i] + beta * q[i];                                  // q = t + β q
            return std::norm(rest[i]);
        }));
        rho = sums[1];
        theta2 = theta * theta;

        const bool small = progress.step(rest_norm);
        if (optimiser()) {
            log::status("[IPOPT -  using function pointer defined in the IPOPT package with iter %d max_iter %d", k, options.steps);
            if (ask(x.data(), k)) break;
        } else {
            rates.add(progress.rate());
            if (rates.stagnate(progress.last(), options.patience) || (k == options.trial && progress.last() > 1)) {
                status = stagnated;
                break;
            }
            if (small) break;
        }
        log::iteration("[SQMR step %4d (%4d),  rel.res.: %.3e,  rate: %2.3f]", k, options.steps, progress.last(), progress.rate());
    }
    if (status < 0) log::warning("SQMR err: %d", status);
    if (k >= options.steps) status = no_steps_left;
    progress.keep();
    const Outcome outcome = progress.end(k, status);
    log::status("Final solution x:");
    log_vector(std::span<const T>(x));
    log::status("SQMR final error: %d", status);
    return outcome;
}

template Outcome solve_sqmr(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&);
template Outcome solve_sqmr(const Operator<Complex>&, std::span<Complex>, std::span<const Complex>, precon*, const Options&);

} // namespace vx
