#include "krylov/progress.h"

namespace vx {

namespace {

constexpr double eps = 2.22e-16;

/// Why SYMMLQ and MINRES ended, from -1 on.
enum End { eigenvector = -1, zero = 0, solved_to_tolerance, solved_to_precision, near_eigenvector, ill_conditioned, limit, A_unsymmetric,
           M_unsymmetric, M_indefinite, misled };

const char* text(End end, bool minres)
{
    switch (end) {
    case eigenvector: return "beta2 = 0.  If M = I, b and x are eigenvectors of A";
    case zero: return "beta1 = 0.  The exact solution is  x = 0";
    case solved_to_tolerance: return "Requested accuracy achieved, as determined by rtol";
    case solved_to_precision: return "Reasonable accuracy achieved, given eps";
    case near_eigenvector: return "x has converged to an eigenvector";
    case ill_conditioned: return "Acond has exceeded 0.1/eps";
    case limit: return "The iteration limit was reached";
    case A_unsymmetric: return minres ? "A does not define a symmetric matrix" : "A is not a symmetric matrix";
    case M_unsymmetric: return minres ? "M does not define a symmetric matrix" : "M is not a symmetric matrix";
    case misled: break;
    case M_indefinite: return minres ? "M does not define a pos-def preconditioner" : "M is not a pos-def preconditioner";
    }
    return "";
}

int status_of(End end)
{
    if (end <= solved_to_tolerance) return solved;
    return end == limit ? no_steps_left : end < limit ? stagnated : broken_down;
}

/// What both methods know in the end.
struct Estimates {
    double A_norm = 0, A_cond = 0, r_norm = 0, y_norm = 0;
};

/// No smaller residual can be told from rounding errors.
double precision(const Estimates& e) { return e.A_norm * e.y_norm * eps; }

/// Why to end after so many steps though the residual is not small enough, or zero; the last reason that holds counts. first: the residual at first.
End reason_to_end(int steps, const Options& options, const Estimates& e, double first)
{
    End end = zero;
    if (steps >= options.steps) end = limit;
    if (e.A_cond >= 0.1 / eps) end = ill_conditioned;
    if (first <= precision(e)) end = near_eigenvector;
    return end;
}

Outcome finish(Progress<double>& progress, const char* name, End end, int steps, const Estimates& e)
{
    log::status("A_norm: %e, A_cond: %e", e.A_norm, e.A_cond);
    log::status("r_norm: %e, y_norm: %e", e.r_norm, e.y_norm);
    log::status(" %s: %s.", name, text(end, name[0] == 'M'));
    return progress.end(steps, status_of(end), "rel. res.");
}

/// The Lanczos process with a positive definite preconditioner: v = y / β is the next vector, y = M⁻¹ r.
class Lanczos {
public:
    Lanczos(const Operator<double>& A, precon* M, std::span<const double> b)
        : A_(A), M_(M), r1_(b.size()), r2_(b.begin(), b.end()), y_(b.size()), v_(b.size())
    {
        measure();
        first_ = square_ > 0 ? std::sqrt(square_) : 0;
    }

    /// v, α, and the next β and y. False when the preconditioner turns out to be indefinite.
    bool step()
    {
        const auto n = std::int64_t(v_.size());
        const double before = std::exchange(beta_before_, std::sqrt(square_));
        for_each_index(n, [&](std::int64_t i) { v_[i] = y_[i] / beta_before_; });               // v = y / β
        A_.multiply(v_, y_);
        const double last = before > 0 ? beta_before_ / before : 0;
        alpha = sum(n, [&](std::int64_t i) {                                                    // y = A v - (β / β') r'
            y_[i] -= last * r1_[i];
            return v_[i] * y_[i];
        });
        const double own = alpha / beta_before_;
        for_each_index(n, [&](std::int64_t i) {                                                 // y = y - (α / β) r
            r1_[i] = r2_[i];
            r2_[i] = y_[i] - own * r2_[i];
        });
        if (before == 0) {                                                                      // rounding may have left some v in r
            const double part = dot(v_, r2_) / dot(v_, v_);
            for_each_index(n, [&](std::int64_t i) { r2_[i] -= part * v_[i]; });
        }
        return measure();
    }

    double first() const { return first_; }                     // β of the beginning: √(b·M⁻¹b)
    double beta() const { return std::sqrt(square_); }
    double before() const { return beta_before_; }
    bool indefinite() const { return !(square_ >= 0); }         // M is not positive definite
    bool ends() const { return beta() <= 10 * eps * std::abs(alpha); }      // v is an eigenvector
    const std::vector<double>& v() const { return v_; }
    double alpha = 0;

private:
    bool measure()
    {
        precondition<double>(M_, r2_, y_);                                                      // y = M⁻¹ r
        square_ = dot(r2_, y_);
        return !indefinite();
    }

    const Operator<double>& A_;
    precon* M_;
    double first_ = 0, square_ = 0, beta_before_ = 0;
    std::vector<double> r1_, r2_, y_, v_;
};

/// Whether a symmetric operator can have given u from v, and w from u: u·u = v·w.
bool is_symmetric(std::span<const double> v, std::span<const double> u, std::span<const double> w)
{
    const auto n = std::int64_t(v.size());
    const double s = square_norm(n, u.data()), t = dot(n, v.data(), w.data());
    return !(std::abs(s - t) > s * 6.055776481222015e-06);
}

/// √(r·M⁻¹ r), which both methods bring down
auto length_with(precon* M)
{
    return [M](const std::vector<double>& r) {
        std::vector<double> y(r.size());
        precondition<double>(M, r, y);
        return std::sqrt(dot(r, y));
    };
}

/// What follows from b - A x when the method calls x solved. It can do no better when nothing but rounding errors seems to be left of the residual.
End judge(Progress<double>& progress, std::span<const double> x, precon* M, double seen, bool is_precise)
{
    switch (progress.judge(x, is_precise ? 0 : seen, length_with(M))) {
    case solved: return solved_to_tolerance;
    case going_on: return zero;
    case beginning_anew: return misled;
    default: return solved_to_precision;
    }
}

/// From x on, for the r = b - A x that is left. Changes x; `steps` counts on. Ends as `misled` where it can go on from the x that it has reached.
End improve_by_symmlq(const Operator<double>& A, precon* M, const Options& options, std::span<const double> r, std::span<double> x,
                      Progress<double>& progress, Estimates& e, int& steps)
{
    const auto n = std::int64_t(x.size());
    Lanczos lanczos(A, M, r);
    const double first = lanczos.first();
    if (lanczos.indefinite() || first == 0 || !lanczos.step()) return M_indefinite;
    std::vector<double> w = lanczos.v(), trial;
    if (lanczos.ends() && lanczos.alpha != 0) {
        for_each_index(n, [&](std::int64_t i) { x[i] += first / lanczos.alpha * w[i]; });      // r is an eigenvector
        const End end = judge(progress, x, M, 0, true);
        return end == solved_to_tolerance ? eigenvector : end;
    }

    double alpha = lanczos.alpha, beta = lanczos.beta(), gbar = alpha, dbar = beta, rhs1 = first, rhs2 = 0;
    double square = alpha * alpha + beta * beta, y_square = 0, product = 1, largest = std::abs(alpha) + eps * std::sqrt(square), smallest = largest;
    double printed = 0;
    for (const int start = steps;; ++steps) {
        e.A_norm = std::sqrt(square);
        const double diagonal = gbar != 0 ? gbar : e.A_norm * eps;
        const double cg_norm = first * product * beta / std::abs(diagonal), lq_norm = std::hypot(rhs1, rhs2);
        const double z_cg = cg_norm <= lq_norm ? rhs1 / diagonal : 0;                   // to the neighbouring iterate of conjugate gradients
        e.y_norm = std::hypot(std::sqrt(y_square), z_cg);
        e.r_norm = std::min(cg_norm, lq_norm);
        e.A_cond = largest / (cg_norm >= lq_norm ? smallest : std::min(smallest, std::abs(diagonal)));
        const bool is_precise = e.r_norm <= precision(e), small = steps > start ? progress.step(e.r_norm) : progress.seems_small(e.r_norm);
        End end = reason_to_end(steps, options, e, first);
        if (small || is_precise || end != zero || steps <= 10 || steps >= options.steps - 10 || steps % 10 == 0)
            log::status("[SYMMLQ step %3d,  rel.res.: %.3e,  rate: %2.3f]", steps, progress.last(),
                        progress.last() / std::exchange(printed, progress.last()));
        if (small || is_precise || end != zero) {
            trial.assign(x.begin(), x.end());
            for_each_index(n, [&](std::int64_t i) { trial[i] += z_cg * w[i]; });
            if (small || is_precise) {
                const End judged = judge(progress, trial, M, e.r_norm, is_precise);
                if (judged != zero && !(judged == misled && end == limit)) end = judged;
            }
        }
        if (end != zero) {
            if (end != solved_to_precision || progress.is_better()) std::ranges::copy(trial, x.begin());
            return end;
        }

        if (!lanczos.step()) return A_unsymmetric;
        alpha = lanczos.alpha;
        beta = lanczos.beta();
        const double before = lanczos.before();
        square += alpha * alpha + before * before + beta * beta;
        const double gamma = std::hypot(gbar, before), c = gbar / gamma, s = before / gamma;
        const double delta = c * dbar + s * alpha, z = rhs1 / gamma;
        gbar = s * dbar - c * alpha;
        dbar = -c * beta;
        for_each_index(n, [&, v = lanczos.v().data()](std::int64_t i) {
            x[i] += c * z * w[i] + s * z * v[i];                        // x = x + z (c w + s v)
            w[i] = s * w[i] - c * v[i];                                 // w = s w - c v
        });
        rhs1 = rhs2 - delta * z;
        rhs2 = -s * beta * z;
        y_square += z * z;
        product *= s;
        largest = std::max(largest, gamma);
        smallest = std::min(smallest, gamma);
    }
}

/// Improves x by MINRES.
End improve_by_minres(const Operator<double>& A, precon* M, const Options& options, std::span<const double> r, std::span<double> x,
                      Progress<double>& progress, Estimates& e, int& steps)
{
    const auto n = std::int64_t(x.size());
    Lanczos lanczos(A, M, r);
    const double first = lanczos.first();
    std::vector<double> w(n), w1(n), w2(n);
    double dbar = 0, epsilon = 0, phibar = first, rhs1 = first, rhs2 = 0, square = 0, y_square = 0, c = -1, s = 0, largest = 0, smallest = 0;
    for (bool begins = true;; begins = false) {
        ++steps;
        if (!lanczos.step()) return A_unsymmetric;
        const double alpha = lanczos.alpha, before = lanczos.before(), beta = lanczos.beta();
        square += alpha * alpha + beta * beta;
        if (begins) largest = smallest = std::abs(alpha);
        else square += before * before;                                         // the first β is the size of r, not of A

        const double epsilon_before = epsilon, delta = c * dbar + s * alpha, gbar = s * dbar - c * alpha, gamma = std::hypot(gbar, beta);
        if (is_useless(gamma)) return ill_conditioned;
        epsilon = s * beta;
        dbar = -c * beta;
        c = gbar / gamma;
        s = beta / gamma;
        const double phi = c * phibar;
        phibar *= s;
        std::swap(w1, w2);
        std::swap(w2, w);
        for_each_index(n, [&, v = lanczos.v().data()](std::int64_t i) {
            w[i] = (v[i] - epsilon_before * w1[i] - delta * w2[i]) / gamma;     // w = (v - ε w₁ - δ w₂) / γ
            x[i] += phi * w[i];                                                 // x = x + φ w
        });

        const double z = rhs1 / gamma;
        largest = std::max(largest, gamma);
        smallest = std::min(smallest, gamma);
        rhs1 = rhs2 - delta * z;
        rhs2 = -epsilon * z;
        y_square += z * z;
        e = {std::sqrt(square), largest / smallest, phibar, std::sqrt(y_square)};
        const bool small = progress.step(phibar), is_precise = phibar <= precision(e) || (begins && lanczos.ends());
        log::status("[MINRES step %3d,  rel.res: %.3e,  rate: %2.3f]", steps, progress.last(), progress.rate());

        End end = reason_to_end(steps, options, e, first);
        if (small || is_precise) {
            const End judged = judge(progress, x, M, phibar, is_precise);
            if (judged != zero && !(judged == misled && end == limit)) end = judged;
            if (judged == solved_to_tolerance && begins && lanczos.ends()) end = eigenvector;
        }
        if (end != zero) return end;
    }
}

} // namespace

Outcome solve_symmlq(const Operator<double>& given, std::span<double> x, std::span<const double> b, precon* M, const Options& options)
{
    const Operator<double> shifted([&](std::span<const double> x, std::span<double> y) {                // A - σ I
        given.multiply(x, y);
        for_each_index(std::int64_t(x.size()), [&](std::int64_t i) { y[i] -= options.shift * x[i]; });
    });
    const Operator<double>& A = options.shift == 0 ? given : shifted;
    Progress<double> progress("SYMMLQ", options, A, x, b);
    log::status("[SYMMLQ start (%s prec.)]", name_of(M));
    std::ranges::fill(x, 0);
    Estimates e;
    if (progress.begin(progress.rhs_norm(), length_with(M)({b.begin(), b.end()}))) return finish(progress, "SYMMLQ", zero, 0, e);
    std::vector<double> r(b.begin(), b.end());
    for (int steps = 0;;) {
        const End end = improve_by_symmlq(A, M, options, r, x, progress, e, steps);
        if (end != misled) return finish(progress, "SYMMLQ", end, steps, e);
        r = progress.rest();
    }
}

Outcome solve_minres(const Operator<double>& A, std::span<double> x, std::span<const double> b, precon* M, const Options& options)
{
    const auto n = std::int64_t(b.size());
    Progress<double> progress("MINRES", options, A, x, b);
    log::status("[MINRES start (%s prec.)]", name_of(M));
    std::ranges::fill(x, 0);
    Estimates e;
    const auto finish = [&](End end, int steps) { return vx::finish(progress, "MINRES", end, steps, e); };

    std::vector<double> r(b.begin(), b.end()), y(n), w(n), w2(n);
    precondition<double>(M, b, y);                                      // y = M⁻¹ b
    const double square = dot(r, y), first = square > 0 ? std::sqrt(square) : 0;
    if (progress.begin(progress.rhs_norm(), first)) return finish(zero, 0);
    if (first == 0) return finish(M_indefinite, 0);
    precondition<double>(M, y, w);                                      // w = M⁻¹ y
    if (!is_symmetric(b, y, w)) return finish(M_unsymmetric, 0);
    A.multiply(y, w);                                                   // w = A y, w₂ = A w
    A.multiply(w, w2);
    if (!is_symmetric(y, w, w2)) return finish(A_unsymmetric, 0);
    log::status("Norm of RHS:       %e", progress.rhs_norm());
    log::status("Residual norm:     %e", first);
    for (int steps = 0;;) {
        const End end = improve_by_minres(A, M, options, r, x, progress, e, steps);
        if (end != misled) return finish(end, steps);
        r = progress.rest();
    }
}

} // namespace vx
