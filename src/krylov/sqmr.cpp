#include <optional>

#include "krylov/progress.h"

namespace vx {

namespace {

/// The recurrences that all forms of symmetric QMR share.
template <class T> class SymmetricLanczos {
public:
    /// t is M⁻¹ r and belongs to this from now on, like r = b - A x. With the preconditioner on the left t is what gets small,
    /// else r is.
    SymmetricLanczos(const Operator<T>& A, precon* M, std::span<T> x, std::vector<T> r, std::vector<T> t, bool left, double smallest = 0)
        : rest(std::move(r)), A_(A), M_(M), x_(x), t_(std::move(t)), v_(rest.size()), left_(left), smallest_(smallest)
    {
        begin();
    }

    /// From another rest = b - A x on.
    void begin_anew(const std::vector<T>& r)
    {
        rest = r;
        precondition<T>(M_, rest, t_);
        begin();
    }

    /// One step, or the way in which the method broke down; then x stays as it was.
    Status step()
    {
        const auto n = std::int64_t(r_.size());
        if (is_useless(rho_) || std::abs(rho_) < smallest_) return broken_down_early;
        A_.multiply(q_, v_);                                            // v = A q
        const T sigma = dot(q_, v_);                                    // σ = q·v
        if (is_useless(sigma) || std::abs(sigma) < smallest_) return broken_down;
        const T alpha = rho_ / sigma;
        for_each_index(n, [&, alpha](std::int64_t i) { r_[i] -= alpha * v_[i]; });          // r = r - α v
        precondition<T>(M_, r_, t_);                                    // t = M⁻¹ r
        const auto sums = sum(n, [&](std::int64_t i) { return Sums<T, 3>{{std::norm(r_[i]), std::norm(t_[i]), r_[i] * t_[i]}}; });
        const double length = std::sqrt(std::real(sums[left_ ? 1 : 0]));

        const double theta = length / tau_;                             // θ = ‖t‖ / τ or ‖r‖ / τ
        if (!std::isfinite(theta * theta)) return broken_down;          // nothing but rounding errors is left
        const double c2 = 1 / (1 + theta * theta);
        tau_ = length * std::sqrt(c2);
        const T now = c2 * alpha, beta = sums[2] / rho_;
        const double before = c2 * theta2_;
        rest_norm = std::sqrt(sum(n, [&, now, before, beta](std::int64_t i) {
            d_[i] = now * q_[i] + before * d_[i];                       // d = c²α q + c²θ² d
            Ad_[i] = now * v_[i] + before * Ad_[i];
            x_[i] += d_[i];
            rest[i] -= Ad_[i];
            q_[i] = t_[i] + beta * q_[i];                               // q = t + β q
            return std::norm(rest[i]);
        }));
        rho_ = sums[2];
        theta2_ = theta * theta;
        return solved;
    }

    std::vector<T> rest;                            // b - A x
    double rest_norm = 0;

private:
    void begin()
    {
        r_ = rest;
        q_ = t_;
        d_.assign(rest.size(), 0);
        Ad_.assign(rest.size(), 0);
        tau_ = norm(left_ ? t_ : r_);
        theta2_ = 1;
        rho_ = dot(r_, t_);
    }

    const Operator<T>& A_;
    precon* M_;
    std::span<T> x_;
    std::vector<T> r_, t_, q_, v_, d_, Ad_;
    bool left_;
    double smallest_, tau_ = 0, theta2_ = 1;
    T rho_ = 0;
};

/// Asks the outside optimiser whether x will do.
template <class T>
bool accepts(OptimiserCallback decides, std::span<T> x, std::vector<T>& rest, int step, double rhs_norm, double rest_norm)
{
    return as_caller([&] {
        return decides(int(x.size()), reinterpret_cast<double*>(x.data()), reinterpret_cast<double*>(rest.data()), step, rhs_norm, rest_norm);
    });
}

template <class T> void log_start(std::span<const T> x, const std::vector<T>& r, const std::vector<T>& t, double rhs_norm, double r_norm)
{
    if (log::level() < 1) return;
    log::status("Initial solution x:");
    log_vector(x);
    log::status("Vector initial r:");
    log_vector(std::span<const T>(r));
    log::status("[SQMR solving before precon_solve t ...]");
    log::status("Norm of s:\t   %e", r_norm);
    log::status("Norm of t:\t   %e", norm(t));
    log::status("Inf Norm of s:\t   %e", largest(r));
    log::status("Inf Norm of t:\t   %e", largest(t));
    if (!is_complex_value<T>) {
        log::status("Compute rho, norm of q:\t   %e", norm(t));                  // the first direction is t
        log::status("Compute rho, norm of s:\t   %e", r_norm);
    }
    log::status("Initial residual: %e", r_norm);
    log::status("Norm of RHS:\t   %e", rhs_norm);
    log::status("Rel Residual Norm %e", r_norm / rhs_norm);
}

template <class T> void return_zero(Progress<T>& progress, std::span<T> x)
{
    log::status("Zero right hand side");
    log::status("Norm of RHS:          %e", 0.0);
    std::fill(x.begin(), x.end(), T(0));
    progress.keep();
}

template <class T> class Sqmr final : public Steps<T> {
public:
    Sqmr(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options) : Steps<T>("SQMR", A, x, b, M, options)
    {
        std::vector<T> r(b.size()), t(b.size());
        if (is_solved(r, t)) this->end_early(0);
        else lanczos_.emplace(A, M, x, std::move(r), std::move(t), true);
    }

    Outcome end() override
    {
        if (!lanczos_) return {0, progress_.last(), solved};
        int status = this->last_status();
        if (status < 0) log::warning("SQMR err: %d", status);
        if (k_ >= options_.steps) status = no_steps_left;               // whatever the last step came to
        progress_.keep();
        const Outcome outcome = progress_.end(k_, status);
        log::status("Final solution x:");
        log_vector<T>(x_);
        log::status("SQMR final error: %d", status);
        return outcome;
    }

private:
    /// Whether a first guess is the solution. Else r = b - A x, t = M⁻¹ r.
    bool is_solved(std::vector<T>& r, std::vector<T>& t)
    {
        const double rhs_norm = progress_.rhs_norm();
        if (rhs_norm == 0) {
            return_zero(progress_, x_);
            return true;
        }
        if (is_solved_at_once(r, t)) {
            std::ranges::copy(t, x_.begin());
            progress_.keep();
            return true;
        }
        find_residual<T>(A_, x_, b_, r);
        double r_norm = norm(r);
        progress_.begin(r_norm);
        if (r_norm <= rhs_norm) precondition<T>(M_, r, t);
        else {
            log::status("Initial residual is too large, set starting point to zero");
            log::status("[SQMR restart)...]");
            std::ranges::fill(x_, T(0));
            std::ranges::copy(b_, r.begin());                           // t fits
            r_norm = rhs_norm;
        }
        log_start<T>(x_, r, t, rhs_norm, r_norm);
        if (progress_.begin(r_norm); r_norm == 0) {
            log::status("The solution is already correct");
            progress_.keep();
            return true;
        }
        log::iteration("[SQMR process with tol %.3e and non_improvement %d]", options_.tolerance, options_.patience);
        return false;
    }

    /// t = M⁻¹ b may be the answer already.
    bool is_solved_at_once(std::vector<T>& r, std::vector<T>& t)
    {
        precondition<T>(M_, b_, t);
        find_residual<T>(A_, t, b_, r);
        const double r_norm = norm(r), rhs_norm = progress_.rhs_norm();
        log::status("[SQMR] Accuracy after first solution with preconditioner: %e", r_norm / rhs_norm);
        const OptimiserCallback decides = optimiser();
        const bool does = (decides ? accepts<T>(decides, t, r, 0, rhs_norm, r_norm) : progress_.seems_small(r_norm)) || options_.steps == 0;
        if (does) progress_.begin(r_norm);
        return does;
    }

    Status advance() override
    {
        if (k_ > options_.steps) return no_steps_left;
        if (const Status broken = lanczos_->step()) {
            const Status status = progress_.judge_breakdown(broken);
            if (status == broken_down_early) log::status("SQMR convergence error (rho is zero)  Exitus");
            if (status > solved) lanczos_->begin_anew(progress_.rest());
            return status;
        }
        const bool small = progress_.step(lanczos_->rest_norm);
        if (const OptimiserCallback decides = optimiser()) {
            log::status("[IPOPT -  using function pointer defined in the IPOPT package with iter %d max_iter %d", k_, options_.steps);
            if (accepts(decides, x_, lanczos_->rest, k_, progress_.rhs_norm(), lanczos_->rest_norm)) return solved;
        } else {
            rates_.add(progress_.rate());
            const Status status = small ? progress_.judge(lanczos_->rest_norm) : going_on;
            if (status <= solved) return status;
            if (status == beginning_anew) lanczos_->begin_anew(progress_.rest());
            if (rates_.stagnate(progress_.last(), options_.patience) || (k_ == options_.trial && progress_.last() > 1)) return stagnated;
        }
        log::iteration("[SQMR step %4d (%4d),  rel.res.: %.3e,  rate: %2.3f]", k_, options_.steps, progress_.last(), progress_.rate());
        return going_on;
    }

    using Steps<T>::A_, Steps<T>::x_, Steps<T>::b_, Steps<T>::M_, Steps<T>::options_, Steps<T>::progress_, Steps<T>::k_;
    std::optional<SymmetricLanczos<T>> lanczos_;                        // none where a first guess is the solution
    Rates<25> rates_;
};

} // namespace

template <class T>
std::unique_ptr<Method<T>> begin_sqmr(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options)
{
    return std::make_unique<Sqmr<T>>(A, x, b, M, options);
}

template <SqmrForm form, class T>
Outcome solve_sqmr_as(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options)
{
    constexpr const char* titles[] = {"SQMR with right Precond", "SQMR", "SQMR"};
    Progress<T> progress("SQMR", options, A, x, b);
    const double rhs_norm = progress.rhs_norm();
    log::status("[%s solving (%s prec.)...%s", titles[int(form)], name_of(M), form == SqmrForm::plain ? " (linop)]" : "]");
    if (form == SqmrForm::older && rhs_norm == 0) {
        return_zero(progress, x);
        return {};
    }

    std::vector<T> r(b.size()), t(b.size());
    find_residual<T>(A, x, b, r);                                       // r = b - A x
    double r_norm = norm(r);
    if (form == SqmrForm::older) {
        log::status("Initial relative residual: %e", r_norm / rhs_norm);
        log::status("Norm of RHS:       \t    %e", rhs_norm);
    } else {
        log::status("Initial residual: %e", r_norm);
        log::status("Norm of RHS:\t   %e", rhs_norm == 0 ? 1 : rhs_norm);
    }
    const int last = form == SqmrForm::older ? options.steps - 1 : options.steps;
    const auto is_solved = [&] {
        if (!progress.begin(r_norm)) return false;
        if (form == SqmrForm::older) log::status("The solution is already correct");
        return true;
    };
    if (is_solved()) return progress.end(form == SqmrForm::older ? 0 : 1, solved);
    precondition<T>(M, r, t);                                           // t = M⁻¹ r
    if (form == SqmrForm::older) {
        std::copy(t.begin(), t.end(), x.begin());                       // a new beginning
        find_residual<T>(A, x, b, r);
        r_norm = norm(r);
        log::status("Initial preconditioned relative residual: %e", progress.relative(r_norm));
        if (is_solved()) return progress.end(0, solved);
        precondition<T>(M, r, t);
    }

    SymmetricLanczos<T> lanczos(A, M, x, std::move(r), std::move(t), form != SqmrForm::right, form == SqmrForm::plain ? 1e-32 : 0);
    for (int k = 1; k <= last; ++k) {
        if (const Status broken = lanczos.step()) {
            const Status status = progress.judge_breakdown(broken);
            if (status <= solved) return progress.end(k, status);
            lanczos.begin_anew(progress.rest());
            continue;
        }
        if (progress.step(lanczos.rest_norm)) {
            const Status status = progress.judge(lanczos.rest_norm);
            if (status <= solved) return progress.end(k, status);
            if (status == beginning_anew) lanczos.begin_anew(progress.rest());
        }
        if (form != SqmrForm::plain && progress.gives_up()) return progress.end(k, stagnated);
        const auto log = form == SqmrForm::plain ? log::status : log::iteration;
        log("[SQMR step %3d,  rel.res.: %.3e,  rate: %2.3f]", k, progress.last(), progress.rate());
    }
    return progress.end(std::max(last, 0) + 1, no_steps_left);
}

template std::unique_ptr<Method<double>> begin_sqmr(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&);
template std::unique_ptr<Method<Complex>> begin_sqmr(const Operator<Complex>&, std::span<Complex>, std::span<const Complex>, precon*, const Options&);
template Outcome solve_sqmr_as<SqmrForm::right>(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&);
template Outcome solve_sqmr_as<SqmrForm::older>(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&);
template Outcome solve_sqmr_as<SqmrForm::older>(const Operator<Complex>&, std::span<Complex>, std::span<const Complex>, precon*, const Options&);
template Outcome solve_sqmr_as<SqmrForm::plain>(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&);

} // namespace vx
