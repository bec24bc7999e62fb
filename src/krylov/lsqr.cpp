#include "krylov/lsqr.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <vector>

#include "base/vector.h"
#include "krylov/progress.h"
#include "sparse/algebra.h"

namespace vx {

namespace {

/// visit(position in the part, value) for the entries of row i in the chosen columns.
template <class Visit> void each_in_part(const Entries<double>& A, const rs_info& part, int i, Visit&& visit)
{
    const int *const begin = A.rows.index + A.rows.first(i), *const end = A.rows.index + A.rows.end(i);
    for (const int* j = std::lower_bound(begin, end, int(part.col_first)); j < end; ++j)
        if (part.col_set->bits[*j / 32] >> (*j % 32) & 1) visit(part.col_map->p[*j], A.values[j - A.rows.index]);
}

/// x := x / |x|, if that is possible. Returns |x|.
double normalize(std::vector<double>& x)
{
    const double length = norm(x);
    if (length > 0)
        for (double& value : x) value /= length;
    return length;
}

/// The iteration up to what the tests look at.
struct Bidiagonalization {
    const Rectangle& A;
    const lsqr_param_rec& rules;
    lsqr_output_rec& output;
    std::vector<double> u, v, w{};
    double alpha = 0, beta = 0;
    double rhobar = 0, phibar = 0, bnorm = 0, ddnorm = 0, res2 = 0, xxnorm = 0, z = 0, cs2 = -1, sn2 = 0;

    /// False: x = 0 is the answer.
    bool begin()
    {
        beta = normalize(u);
        if (beta > 0) {
            A.multiply_transposed(u, v, 0);                             // alpha v = Aᵀ u
            alpha = normalize(v);
        }
        output.arnorm = alpha * beta;
        if (output.arnorm == 0) return false;
        w = v;
        output.r1norm = output.r2norm = phibar = bnorm = beta;
        rhobar = alpha;
        return true;
    }

    void step(std::span<double> x, std::span<double> variances)
    {
        A.multiply(v, u, -alpha);                                       // beta u = A v - alpha u
        beta = normalize(u);
        if (beta > 0) {
            output.anorm = std::sqrt(output.anorm * output.anorm + alpha * alpha + beta * beta + rules.damp * rules.damp);
            A.multiply_transposed(u, v, -beta);                         // alpha v = Aᵀ u - beta v
            alpha = normalize(v);
        }

        const double damped = std::hypot(rhobar, rules.damp);           // the damping goes first
        const double psi = rules.damp / damped * phibar;
        phibar *= rhobar / damped;

        const double rho = std::hypot(damped, beta), cs = damped / rho, sn = beta / rho;
        const double theta = sn * alpha, phi = cs * phibar;
        rhobar = -cs * alpha;
        phibar *= sn;

        for (std::size_t k = 0; k < x.size(); ++k) {
            const double d = w[k] / rho;
            x[k] += phi / rho * w[k];
            w[k] = v[k] - theta / rho * w[k];
            ddnorm += d * d;
            if (!variances.empty()) variances[k] += d * d;
        }
        estimate(rho, theta, phi, psi, sn * phi);
    }

    void estimate(double rho, double theta, double phi, double psi, double tau)
    {
        const double gambar = cs2 * rho, rhs = phi - sn2 * rho * z, zbar = rhs / gambar, gamma = std::hypot(gambar, theta);
        output.xnorm = std::sqrt(xxnorm + zbar * zbar);
        cs2 = gambar / gamma;
        sn2 = theta / gamma;
        z = rhs / gamma;
        xxnorm += z * z;
        res2 += psi * psi;
        output.acond = output.anorm * std::sqrt(ddnorm);
        output.arnorm = alpha * std::abs(tau);
        output.r2norm = std::sqrt(phibar * phibar + res2);
        const double square = output.r2norm * output.r2norm - rules.damp * rules.damp * xxnorm;
        output.r1norm = std::copysign(std::sqrt(std::abs(square)), square);
    }
};

/// How close an iterate is to each end that there can be.
struct Tests {
    double compatible, least, condition, rtol, ctol;
    unsigned stop = 0;

    Tests(const Bidiagonalization& state, const lsqr_param_rec& rules, const lsqr_output_rec& output)
        : compatible(output.r2norm / state.bnorm), least(output.arnorm / (output.anorm * output.r2norm)), condition(1 / output.acond),
          rtol(rules.btol + rules.atol * output.anorm * output.xnorm / state.bnorm), ctol(rules.conlim > 0 ? 1 / rules.conlim : 0)
    {
        // The last one that holds counts.
        if (output.itn >= rules.itnlim) stop = 7;
        if (1 + condition <= 1) stop = 6;
        if (1 + least <= 1) stop = 5;
        if (1 + compatible / (1 + output.anorm * output.xnorm / state.bnorm) <= 1) stop = 4;
        if (condition <= ctol) stop = 3;
        if (least <= rules.atol) stop = 2;
        if (compatible <= rtol) stop = 1;
    }

    bool worth_a_line(std::size_t unknowns, unsigned step, const lsqr_param_rec& rules) const
    {
        return unknowns <= 40 || step <= 10 || step % 10 == 0 || step + 10 >= rules.itnlim || condition <= 2 * ctol ||
               least <= 10 * rules.atol || compatible <= 10 * rtol || stop != 0;
    }
};

void print_step(const lsqr_output_rec& output, double first)
{
    std::printf("%6u %12.5e %10.3e %10.3e", output.itn, first, output.r1norm, output.r2norm);
}

} // namespace

void multiply_part(const Entries<double>& A, const rs_info& part, std::span<const double> x, std::span<double> y, double alpha,
                   double beta)
{
    for (std::size_t k = 0; k < y.size(); ++k) {
        double sum = 0;
        each_in_part(A, part, part.row_lst->p[k], [&](int j, double value) { sum += value * x[j]; });
        y[k] = beta == 0 ? alpha * sum : alpha * sum + beta * y[k];
    }
}

void multiply_part_transposed(const Entries<double>& A, const rs_info& part, std::span<const double> x, std::span<double> y, double alpha,
                              double beta)
{
    for (double& value : y) value = beta == 0 ? 0 : beta * value;
    for (std::size_t k = 0; k < x.size(); ++k)
        each_in_part(A, part, part.row_lst->p[k], [&](int j, double value) { y[j] += alpha * value * x[k]; });
}

Rectangle::Rectangle(const Entries<double>& A, bool transposed)
    : unit(unit_of(A.rows.entries(), A.values)),
      multiply([A, by = 1 / unit](std::span<const double> x, std::span<double> y, double beta) { vx::multiply(A, x, y, by, beta); }),
      multiply_transposed([A, by = 1 / unit](std::span<const double> x, std::span<double> y, double beta) { vx::multiply_transposed(A, x, y, by, beta); })
{
    if (transposed) std::swap(multiply, multiply_transposed);
}

Rectangle::Rectangle(const Entries<double>& A, const rs_info& part, bool transposed)
    : unit(unit_of(A.rows.entries(), A.values)),
      multiply([=, &part, by = 1 / unit](std::span<const double> x, std::span<double> y, double beta) { multiply_part(A, part, x, y, by, beta); }),
      multiply_transposed([=, &part, by = 1 / unit](std::span<const double> x, std::span<double> y, double beta) {
          multiply_part_transposed(A, part, x, y, by, beta);
      })
{
    if (transposed) std::swap(multiply, multiply_transposed);
}

void solve_lsqr(const Rectangle& A, std::span<double> x, std::span<const double> b, const lsqr_param_rec& parameters,
                lsqr_output_rec& output, std::span<double> variances)
{
    const double of_b = unit_of(b), of_x = of_b / A.unit;
    lsqr_param_rec rules = parameters;
    rules.damp /= A.unit;
    output.istop = output.itn = 0;
    output.anorm = output.acond = output.xnorm = 0;
    std::ranges::fill(x, 0);
    std::ranges::fill(variances, 0);
    Bidiagonalization state{A, rules, output, {b.begin(), b.end()}, std::vector<double>(x.size())};
    for (double& value : state.u) value /= of_b;
    if (!state.begin()) return;
    if (rules.itnlim == 0) output.istop = 7;           // no steps left
    if (rules.print) {
        std::printf("   Itn      x(1)       r1norm     r2norm  Compatible   LS      Norm A   Cond A \n");
        print_step(output, 0);
        std::printf("  %8.1e %8.1e \n", 1.0, state.alpha / state.beta);
    }
    while (output.istop == 0) {
        ++output.itn;
        state.step(x, variances);
        const Tests tests(state, rules, output);
        output.istop = tests.stop;
        if (!rules.print || !tests.worth_a_line(x.size(), output.itn, rules)) continue;
        print_step(output, x[0]);
        std::printf("  %8.1e %8.1e %8.1e %8.1e \n", tests.compatible, tests.least, output.anorm, output.acond);
    }
    for (double& value : x) value *= of_x;
    for (double& value : variances) value /= A.unit * A.unit;
    output.r1norm *= of_b;
    output.r2norm *= of_b;
    output.arnorm *= of_b * A.unit;
    output.anorm *= A.unit;
    output.xnorm *= of_x;
}

} // namespace vx
