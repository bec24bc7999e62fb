#include "krylov/progress.h"

namespace vx {

namespace {

/// Conjugate gradients from the residual r on.
template <class T> class Descent {
public:
    Descent(const Operator<T>& A, precon* M, std::span<T> x, std::vector<T>& r)
        : A_(A), M_(M), x_(x), r_(r), z_(r.size()), p_(r.size()), q_(r.size()) {}

    /// One step. Returns solved, or how the method broke down, which leaves x and r as they were.
    Status step()
    {
        const auto n = std::int64_t(r_.size());
        precondition<T>(M_, r_, z_);                                    // z = M⁻¹ r
        const T rho = dot(r_, z_);                                      // ρ = r·z
        if (is_useless(rho)) return broken_down_early;
        const T beta = rho_ == T(0) ? T(0) : rho / rho_;
        rho_ = rho;
        for_each_index(n, [&, beta](std::int64_t i) { p_[i] = beta * p_[i] + z_[i]; });      // p = β p + z
        A_.multiply(p_, q_);                                            // q = A p
        const T alpha = rho / dot(p_, q_);                              // α = ρ / p·q
        if (is_useless(alpha)) return broken_down;
        square_ = sum(n, [&, alpha](std::int64_t i) {
            x_[i] += alpha * p_[i];                                     // x = x + α p
            r_[i] -= alpha * q_[i];                                     // r = r - α q
            return std::norm(r_[i]);
        });
        return solved;
    }

    double square() const { return square_; }       // r·r after the last step

private:
    const Operator<T>& A_;
    precon* M_;
    std::span<T> x_;
    std::vector<T>& r_;
    std::vector<T> z_, p_, q_;
    T rho_ = 0;
    double square_ = 0;
};

} // namespace

template <class T> Outcome solve_pcg(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options)
{
    const double rhs_norm = norm(b);
    Progress<T> progress("PCG", options, x, rhs_norm);
    log::status("[PCG start (%s prec.)]", name_of(M));
    log_rules(options);
    std::vector<T> r(b.size());
    find_residual<T>(A, x, b, r);
    const double r_norm = norm(r);
    log::status("Norm of RHS:       %e", rhs_norm == 0 ? 1 : rhs_norm);
    log::status("Residual norm:     %e", r_norm);

    const auto end = [&](int i, int status) { return progress.end(i, status, "rel. res."); };
    if (progress.begin(r_norm)) return end(1, solved);
    Descent<T> descent(A, M, x, r);
    for (int i = 1; i < options.steps; ++i) {
        if (const Status status = descent.step()) return end(i, status);
        const double length = std::sqrt(descent.square());
        if (progress.step(length)) return end(i, solved);
        if (progress.gives_up(length)) return end(i, stagnated);
        log::status("[PCG step %3d,  rel.res.: %.3e,  rate: %2.3f]", i, progress.last(), progress.rate());
    }
    return end(std::max(options.steps, 1), no_steps_left);
}

template <class T> Outcome solve_pcg2(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options)
{
    const double rhs_norm = norm(b);
    Progress<T> progress("PCG2", options, x, 1);
    LOG_DEBUG("[PCG2 start (%s prec.)]", name_of(M));
    std::vector<T> r(b.size());
    find_residual<T>(A, x, b, r);
    progress.begin(norm(r));

    Descent<T> descent(A, M, x, r);
    const double enough = options.tolerance * std::sqrt(rhs_norm);
    int i = 0, status = solved;
    while (progress.last() > enough && status == solved) {
        if (i >= options.steps) status = no_steps_left;
        else if ((status = descent.step()) == solved) {
            progress.step(std::sqrt(descent.square()));
            log::status("[PCG2 step %3d,  rel.res.: %.3e,  rate: %2.3f]", ++i, progress.last() / (rhs_norm == 0 ? 1 : rhs_norm),
                        progress.rate() * progress.rate());
        }
    }
    return progress.end(i, status, "rel. res.");
}

template Outcome solve_pcg2(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&);
template Outcome solve_pcg2(const Operator<Complex>&, std::span<Complex>, std::span<const Complex>, precon*, const Options&);
template Outcome solve_pcg(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&);
template Outcome solve_pcg(const Operator<Complex>&, std::span<Complex>, std::span<const Complex>, precon*, const Options&);

} // namespace vx
