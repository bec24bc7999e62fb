/*
 * Solves A x = b by BiCGStab with the preconditioner applied on the right, so that r remains the
 * residual of the system itself. The constructor computes the first residual and either ends at
 * once or calls begin(), which sets up the recurrence. Each advance() then takes one step of two
 * halves, each with one preconditioning and one product with A, and leaves ρ ready for the next
 * step. The half-step residual goes to progress_ or to the optimiser's callback, which judge
 * whether to stop. Breakdowns and judgements pass through follow(), which can start the recurrence
 * anew.
 */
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

template <class T> class BiCGStab final : public Steps<T> {
public:
    BiCGStab(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options)
        : Steps<T>("BICGSTAB", A, x, b, M, options), r_(b.size()), p_(b.size()), v_(b.size()), t_(b.size()), p_hat_(b.size()), s_hat_(b.size())
    {
        log::status("[BICGSTAB solving (%s prec.)...]", name_of(M));
        log_rules(options);
        find_residual<T>(A, x, b, r_);                                  // r = b - A x
        const double r_norm = norm(r_);
        log_start<T>(x, r_, r_norm, progress_.rhs_norm(), options);
        // progress_.begin() stands first so that it runs in every case. With an optimiser a small
        // residual does not end the run, but a zero one does, as ρ would be zero too.
        if ((progress_.begin(r_norm) && !optimiser()) || r_norm == 0) this->end_early(1);
        else begin();
    }

    Outcome end() override { return progress_.end(k_, this->last_status()); }

private:
    // With alpha_ = 0 the first β is 0, so p becomes r. Clearing p and v still matters after a
    // restart, since 0 times an infinity or NaN left in them would be NaN.
    void begin()
    {
        r0_ = shadow(r_, 1);
        rho_ = dot(r0_, r_);                                            // ρ = r̂·r
        rho_old_ = omega_ = 1;
        alpha_ = 0;                                                     // there is no direction yet
        std::ranges::fill(p_, T(0));
        std::ranges::fill(v_, T(0));
    }

    /// Begins anew if that is what was judged.
    Status follow(Status judged)
    {
        // The residual must be replaced before begin(), which derives the shadow vector and ρ from
        // it. The status is handed on unchanged, so advance() returns after a restart instead of
        // going on with the old scalars.
        if (judged == beginning_anew) {
            r_ = progress_.rest();
            begin();
        }
        return judged;
    }

    Status break_down(const char* why, Status broken)
    {
        LOG_DEBUG("%s", why);
        return follow(progress_.judge_breakdown(broken));
    }

    Status advance() override
    {
        // A step is still taken when k_ equals options_.steps.
        if (k_ > options_.steps) return no_steps_left;
        if (is_useless(rho_)) return break_down("Rho zero.", broken_down_early);
        const auto n = std::int64_t(r_.size());
        // ρ = 2, an old ρ of 4, α = 3 and ω = 0.5 give β = 0.5 · 6 = 3. begin() makes both
        // divisors 1; later ones were tested with is_useless() in the previous step.
        const T beta = rho_ / rho_old_ * (alpha_ / omega_);
        for_each_index(n, [&, beta, omega = omega_](std::int64_t k) { p_[k] = r_[k] + beta * (p_[k] - omega * v_[k]); });  // p = r + β (p - ω v)
        precondition<T>(M_, p_, p_hat_);                                // p̂ = M⁻¹ p
        A_.multiply(p_hat_, v_);                                        // v = A p̂
        const T alpha = alpha_ = rho_ / dot(r0_, v_);                   // α = ρ / r̂·v
        // A vanishing r̂·v shows only in the quotient, so α is tested here, before it can spoil r.
        if (is_useless(alpha)) return break_down("Rho zero.", broken_down);
        // Update and squared norm share one pass over the vectors. From here to the end of the
        // second half r_ holds the intermediate residual, usually called s.
        const double r_norm = std::sqrt(sum(n, [&, alpha](std::int64_t k) {
            r_[k] -= alpha * v_[k];                                     // r = r - α v, half a step
            return std::norm(r_[k]);
        }));
        T missing = alpha;                                              // what x is still to get of p̂
        if (is_enough(r_norm)) {
            // x must match r before it is judged, so the first half is added at once. Zeroing
            // missing keeps the final update from adding α p̂ a second time if the verdict is to
            // go on.
            for_each_index(n, [&, alpha](std::int64_t k) { x_[k] += alpha * p_hat_[k]; });  // x = x + α p̂
            missing = 0;
            const Status status = follow(optimiser() ? solved : progress_.judge(r_norm));
            if (status != going_on) return status;
        }

        precondition<T>(M_, r_, s_hat_);                                // ŝ = M⁻¹ r
        A_.multiply(s_hat_, t_);                                        // t = A ŝ
        // Both sums come from one pass. This ω makes |r - ω t| least, which for complex values
        // needs the conjugate of t; t·r = 3 and t·t = 6 give 0.5.
        const auto sums = sum(n, [&](std::int64_t k) { return Sums<T, 2>{{conjugate(t_[k]) * r_[k], std::norm(t_[k])}}; });
        const T omega = omega_ = sums[0] / sums[1];                     // ω = t·r / t·t
        if (is_useless(omega)) return break_down("Omega zero.", broken_down);
        // The old ρ has to be saved before the next line overwrites it, because β needs the ratio
        // of the two. The loop returns the new r̂·r along with both updates.
        rho_old_ = rho_;
        rho_ = sum(n, [&, missing, omega](std::int64_t k) {
            x_[k] += missing * p_hat_[k] + omega * s_hat_[k];           // x = x + α p̂ + ω ŝ
            r_[k] -= omega * t_[k];                                     // r = r - ω t
            return r0_[k] * r_[k];
        });
        if (!optimiser() && progress_.gives_up()) return stagnated;
        log::status("[BICGSTAB step %3d,  rel.res.: %.3e,  rate: %2.3f]", k_, progress_.last(), progress_.last() / progress_.best());
        return going_on;
    }

    /// Whether half a step seems to be the last one.
    bool is_enough(double r_norm)
    {
        // The norm is recorded even when a callback decides, since the log and the rates read it
        // from progress_.
        const bool is_small = progress_.step(r_norm);
        const OptimiserCallback decides = optimiser();
        if (!decides) return is_small || r_norm == 0;
        // Any value but 0 accepts the solution. The length passed counts values of type T, so
        // complex vectors hold twice as many doubles.
        const bool accepts = as_caller([&] {
            return decides(int(r_.size()), reinterpret_cast<double*>(x_.data()), reinterpret_cast<double*>(r_.data()), k_, progress_.rhs_norm(), r_norm);
        }) != 0;
        log::status("[BICGSTAB rel_res_norm_prev %e rel_res_norm  %e ]", progress_.best(), progress_.last());
        return accepts || r_norm == 0;
    }

    using Steps<T>::A_, Steps<T>::x_, Steps<T>::M_, Steps<T>::options_, Steps<T>::progress_, Steps<T>::k_;
    std::vector<T> r_, r0_, p_, v_, t_, p_hat_, s_hat_;
    // These have no value until begin() sets all four, so advance() must not run before it.
    T rho_, rho_old_, alpha_, omega_;
};

} // namespace

template <class T>
std::unique_ptr<Method<T>> begin_bicgstab(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options)
{
    return std::make_unique<BiCGStab<T>>(A, x, b, M, options);
}

template std::unique_ptr<Method<double>> begin_bicgstab(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&);
template std::unique_ptr<Method<Complex>> begin_bicgstab(const Operator<Complex>&, std::span<Complex>, std::span<const Complex>, precon*,
                                                         const Options&);

} // namespace vx
