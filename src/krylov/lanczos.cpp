#include "krylov/progress.h"

namespace vx {

namespace {

constexpr double eps = 2.22e-16;

/// Why SYMMLQ and MINRES ended, from -1 on.
enum End { eigenvector = -1, zero = 0, solved_to_tolerance, solved_to_precision, near_eigenvector, ill_conditioned, limit, A_unsymmetric,
           M_unsymmetric, M_indefinite };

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
    case M_indefinite: return minres ? "M does not define a pos-def preconditioner" : "M is not a pos-def preconditioner";
    }
    return "";
}

int status_of(End end)
{
    if (end <= solved_to_precision) return solved;
    return end == limit ? no_steps_left : end < limit ? stagnated : broken_down;
}

/// What both methods know in the end.
struct Estimates {
    double A_norm = 0, A_cond = 0, r_norm = 0, y_norm = 0;
};

/// What the residual is to come down to. It is measured in relation to the solution, which a matrix of small values makes too easy.
double wanted(const Options& options, const Estimates& e) { return options.tolerance * std::min(e.A_norm, 1.0) * e.y_norm; }

/// Why to end after so many steps, or zero; the last reason that holds counts. first, size: of the residual, at first and now.
End reason_to_end(int steps, const Options& options, const Estimates& e, double first, double size)
{
    const double precision = e.A_norm * e.y_norm * eps;
    End end = zero;
    if (steps >= options.steps) end = limit;
    if (e.A_cond >= 0.1 / eps) end = ill_conditioned;
    if (first <= precision) end = near_eigenvector;
    if (size <= precision) end = solved_to_precision;
    if (size <= wanted(options, e)) end = solved_to_tolerance;
    return end;
}

/// Whether a step is told: the first and last ones, every tenth, and those before an end.
bool is_told(int step, const Options& options, const Estimates& e, double size)
{
    return step <= 10 || step >= options.steps - 10 || step % 10 == 0 || size <= 10 * std::max(e.A_norm * eps * e.y_norm, wanted(options, e))
        || e.A_cond >= 0.01 / eps;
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
    Lanczos(const Operator<double>& A, precon* M, std::span<const double> b, double shift)
        : A_(A), M_(M), shift_(shift), r1_(b.size()), r2_(b.begin(), b.end()), y_(b.size()), v_(b.size())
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
        alpha = sum(n, [&](std::int64_t i) {                                                    // y = A v - σ v - (β / β') r'
            y_[i] -= shift_ * v_[i] + last * r1_[i];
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
    const std::vector<double>& y() const { return y_; }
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
    double shift_, first_ = 0, square_ = 0, beta_before_ = 0;
    std::vector<double> r1_, r2_, y_, v_;
};

/// Whether a symmetric operator can have given u from v, and w from u: u·u = v·w.
bool is_symmetric(std::span<const double> v, std::span<const double> u, std::span<const double> w)
{
    const auto n = std::int64_t(v.size());
    const double s = square_norm(n, u.data()), t = dot(n, v.data(), w.data());
    return !(std::abs(s - t) > (s + eps) * 6.055776481222015e-06);
}

} // namespace

Outcome solve_symmlq(const Operator<double>& A, std::span<double> x, std::span<const double> b, precon* M, const Options& options)
{
    const auto n = std::int64_t(b.size());
    Progress<double> progress("SYMMLQ", options, x, 1);
    log::status("[SYMMLQ start (%s prec.)]", name_of(M));
    std::fill(x.begin(), x.end(), 0);
    Estimates e;
    const auto finish = [&](End end, int steps) { return vx::finish(progress, "SYMMLQ", end, steps, e); };

    Lanczos lanczos(A, M, b, options.shift);
    const double first = lanczos.first();
    progress.correct(first > 0 ? 1 : 0);
    if (lanczos.indefinite()) return finish(M_indefinite, 0);
    if (first == 0) return finish(solved_to_precision, 0);
    if (!lanczos.step()) return finish(M_indefinite, 0);
    std::vector<double> w = lanczos.v();
    if (lanczos.ends() && lanczos.alpha != 0) {
        for_each_index(n, [&](std::int64_t i) { x[i] = first / lanczos.alpha * w[i]; });       // b is an eigenvector
        progress.correct(0);
        return finish(eigenvector, 0);
    }

    double alpha = lanczos.alpha, beta = lanczos.beta(), gbar = alpha, dbar = beta, rhs1 = first, rhs2 = 0;
    double square = alpha * alpha + beta * beta, y_square = 0, product = 1, largest = std::abs(alpha) + eps, smallest = largest;
    double printed = 0, diagonal = 0, cg_norm = 0, lq_norm = 0;
    End end = zero;
    int steps = 0;
    for (;; ++steps) {
        e.A_norm = std::sqrt(square);
        e.y_norm = std::sqrt(y_square);
        diagonal = gbar != 0 ? gbar : e.A_norm * eps;
        lq_norm = std::hypot(rhs1, rhs2);
        cg_norm = first * product * beta / std::abs(diagonal);
        e.A_cond = largest / (cg_norm >= lq_norm ? smallest : std::min(smallest, std::abs(diagonal)));
        end = reason_to_end(steps, options, e, first, cg_norm);
        if (end != zero || is_told(steps, options, e, cg_norm)) {
            const double residual = e.y_norm > 0 ? cg_norm / e.y_norm : 1;
            log::status("[SYMMLQ step %3d,  rel.res.: %.3e,  rate: %2.3f]", steps, residual, residual / std::exchange(printed, residual));
        }
        if (steps > 0) progress.step(cg_norm / e.y_norm);
        if (end != zero) break;

        if (!lanczos.step()) {
            end = A_unsymmetric;
            break;
        }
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
    e.r_norm = lq_norm;
    if (cg_norm <= lq_norm) {                                           // the neighbouring iterate of conjugate gradients is better
        const double z = rhs1 / diagonal;
        e.y_norm = std::hypot(e.y_norm, z);
        e.r_norm = cg_norm;
        for_each_index(n, [&](std::int64_t i) { x[i] += z * w[i]; });
    }
    progress.correct(e.r_norm / e.y_norm);
    return finish(end, steps);
}

Outcome solve_minres(const Operator<double>& A, std::span<double> x, std::span<const double> b, precon* M, const Options& options)
{
    const auto n = std::int64_t(b.size());
    Progress<double> progress("MINRES", options, x, 1);
    log::status("[MINRES start (%s prec.)]", name_of(M));
    std::fill(x.begin(), x.end(), 0);
    Estimates e;
    const auto finish = [&](End end, int steps) { return vx::finish(progress, "MINRES", end, steps, e); };

    Lanczos lanczos(A, M, b, 0);
    const double first = lanczos.first();
    progress.correct(first > 0 ? 1 : 0);
    if (lanczos.indefinite()) return finish(M_indefinite, 0);
    if (first == 0) return finish(zero, 0);
    std::vector<double> w(n), w1(n), w2(n);
    precondition<double>(M, lanczos.y(), w);                            // w = M⁻¹ y
    if (!is_symmetric(b, lanczos.y(), w)) return finish(M_unsymmetric, 0);
    A.multiply(lanczos.y(), w1);                                        // w₁ = A y, w₂ = A w₁
    A.multiply(w1, w2);
    if (!is_symmetric(lanczos.y(), w1, w2)) return finish(A_unsymmetric, 0);
    log::status("Norm of RHS:       %e", norm(b));
    log::status("Residual norm:     %e", first);
    progress.begin(first / norm(b));

    for (std::vector<double>* v : {&w, &w1, &w2}) std::fill(v->begin(), v->end(), 0);
    double dbar = 0, epsilon = 0, phibar = first, rhs1 = first, rhs2 = 0, square = 0, y_square = 0, c = -1, s = 0, largest = 0, smallest = 0;
    for (int step = 1;; ++step) {
        if (!lanczos.step()) return finish(A_unsymmetric, step);
        const double alpha = lanczos.alpha, before = lanczos.before(), beta = lanczos.beta();
        square += alpha * alpha + beta * beta;
        if (step == 1) largest = smallest = std::abs(alpha);
        else square += before * before;                                         // the first β is the size of b, not of A

        const double epsilon_before = epsilon, delta = c * dbar + s * alpha, gbar = s * dbar - c * alpha, gamma = std::hypot(gbar, beta);
        if (is_useless(gamma)) return finish(ill_conditioned, step);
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
        progress.step(phibar / e.y_norm);
        log::status("[MINRES step %3d,  rel.res: %.3e,  rate: %2.3f]", step, progress.last(), progress.rate());

        End end = reason_to_end(step, options, e, first, phibar);
        if (step == 1 && lanczos.ends()) end = eigenvector;
        if (end != zero) return finish(end, step);
    }
}

} // namespace vx
