#include "krylov/progress.h"

namespace vx {

namespace {

/// How the method ended, as its message tells.
enum End { done = 0, limit = 1, rho_zero = 2, beta_zero = 3, gamma_zero = 4, delta_zero = 5, epsilon_zero = 6, xi_zero = 7 };

template <class T> void divide(std::vector<T>& x, double by)
{
    for_each_index(std::int64_t(x.size()), [&x, by](std::int64_t i) { x[i] /= by; });
}

template <class T> class Qmr final : public Steps<T> {
public:
    Qmr(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options)
        : Steps<T>("QMR", A, x, b, M, options), r_(b.size()), y_(b.size()), z_(b.size()), p_(b.size()), q_(b.size()), Ap_(b.size()), d_(b.size()),
          s_(b.size())
    {
        require(has_transposed(M), "Preconditioner doesn't support transposed solution.");
        log::status("[QMR solving (%s prec.)...]", name_of(M));
        find_residual<T>(A, x, b, r_);                                  // r = b - A x
        const double r_norm = norm(r_);
        log::status("Initial residual: %e", r_norm);
        if (progress_.begin(r_norm)) this->end_early(1);
        else begin();
    }

    Outcome end() override
    {
        log::status(" QMR status: %d.", end_);
        return progress_.end(k_, this->last_status());
    }

private:
    void begin()
    {
        v_ = r_;
        w_ = shadow(r_, 1e-7);                                          // in symmetric systems the best one is r
        precondition<T>(M_, v_, y_);                                    // y = M⁻¹ v
        rho_ = norm(y_);
        xi_ = norm(w_);
        theta_ = 0;
        gamma_ = 1;
        epsilon_ = 0;                                                   // there is no direction yet
        eta_ = -1;
        for (std::vector<T>* direction : {&p_, &q_, &d_, &s_}) std::ranges::fill(*direction, T(0));
    }

    Status advance() override
    {
        if (k_ > options_.steps) {
            end_ = limit;
            return no_steps_left;
        }
        const End found = find_direction();
        if (found == done) return improve();
        const Status status = progress_.judge_breakdown(found == rho_zero ? broken_down_early : broken_down);
        if (status > solved) {
            r_ = progress_.rest();
            begin();
            --k_;                                                       // that was no step
        } else if (status < solved) end_ = found;
        return status;
    }

    /// The next one, and vectors for the one after it. Tells what broke down.
    End find_direction()
    {
        const auto n = std::int64_t(r_.size());
        if (is_useless(rho_)) return rho_zero;
        if (is_useless(xi_)) return xi_zero;
        divide(v_, rho_);
        divide(y_, rho_);
        divide(w_, xi_);
        const T delta = dot(w_, y_);                                    // δ = w·y
        if (is_useless(delta)) return delta_zero;
        precondition_transposed<T>(M_, w_, z_);                         // z = M⁻ᵀ w
        const T for_p = epsilon_ == T(0) ? T(0) : xi_ * delta / epsilon_, for_q = epsilon_ == T(0) ? T(0) : rho_ * delta / epsilon_;
        for_each_index(n, [&, for_p, for_q](std::int64_t k) {
            p_[k] = y_[k] - for_p * p_[k];                              // p = y - (ξδ/ε) p
            q_[k] = z_[k] - for_q * q_[k];                              // q = z - (ρδ/ε) q
        });
        A_.multiply(p_, Ap_);
        epsilon_ = dot(q_, Ap_);                                        // ε = q·A p
        if (is_useless(epsilon_)) return epsilon_zero;
        const T beta = epsilon_ / delta;
        if (is_useless(beta)) return beta_zero;
        for_each_index(n, [&, beta](std::int64_t k) { v_[k] = Ap_[k] - beta * v_[k]; });    // v = A p - β v
        precondition<T>(M_, v_, y_);                                    // y = M⁻¹ v
        A_.multiply_transposed(q_, z_);
        for_each_index(n, [&, beta](std::int64_t k) { w_[k] = z_[k] - beta * w_[k]; });     // w = Aᵀ q - β w
        const double rho_before = std::exchange(rho_, norm(y_)), gamma_before = gamma_;
        xi_ = norm(w_);
        theta_before_ = std::exchange(theta_, rho_ / (gamma_before * std::abs(beta)));      // θ = ρ / γβ
        gamma_ = 1 / std::sqrt(1 + theta_ * theta_);
        if (is_useless(gamma_)) return gamma_zero;
        eta_ *= -rho_before * gamma_ * gamma_ / (beta * gamma_before * gamma_before);
        return done;
    }

    /// x gets its share of it.
    Status improve()
    {
        const double before = theta_before_ * gamma_ * theta_before_ * gamma_;
        const double length = std::sqrt(sum(std::int64_t(r_.size()), [&, eta = eta_, before](std::int64_t k) {
            d_[k] = eta * p_[k] + before * d_[k];                       // d = η p + θ²γ² d
            s_[k] = eta * Ap_[k] + before * s_[k];                      // s = A d
            x_[k] += d_[k];
            r_[k] -= s_[k];
            return std::norm(r_[k]);
        }));
        if (progress_.step(length)) {
            const Status status = progress_.judge(length);
            if (status <= solved) return status;
            if (status == beginning_anew) {
                r_ = progress_.rest();
                begin();
            }
        }
        if (progress_.gives_up()) return stagnated;
        log::status("[QMR step %3d,  rel.res.: %.3e,  rate: %2.3f]", k_, progress_.last(), progress_.rate());
        return going_on;
    }

    using Steps<T>::A_, Steps<T>::x_, Steps<T>::M_, Steps<T>::options_, Steps<T>::progress_, Steps<T>::k_;
    std::vector<T> r_, v_, w_, y_, z_, p_, q_, Ap_, d_, s_;
    double rho_, xi_, theta_, theta_before_, gamma_;
    T epsilon_, eta_;
    End end_ = done;
};

} // namespace

template <class T>
std::unique_ptr<Method<T>> begin_qmr(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options)
{
    return std::make_unique<Qmr<T>>(A, x, b, M, options);
}

template std::unique_ptr<Method<double>> begin_qmr(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&);
template std::unique_ptr<Method<Complex>> begin_qmr(const Operator<Complex>&, std::span<Complex>, std::span<const Complex>, precon*, const Options&);

} // namespace vx
