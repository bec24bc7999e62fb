#include "api/older_factor.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "api/options.h"
#include "base/timer.h"
#include "base/vector.h"
#include "solve/checks.h"
#include "solve/equations.h"
#include "sparse/product.h"

namespace vx {

namespace {

/// How many a new factorization leaves time for. seconds: of that.
int worthwhile_steps(bool conjugate_gradients, double seconds, double solve)
{
    return int(std::clamp(seconds / std::max(solve, 1e-10) / (conjugate_gradients ? 1 : 2), 0.0, 100.0));
}

/// The iteration stops when corrections are small beside the first solution. That may have been much too large, or other unknowns are, in their units.
/// And where a matrix is singular, solutions grow until rounding errors explain b.
bool are_solutions(Equations& equations, double tolerance, int columns, const double* b, const double* x)
{
    std::vector<Fit> fits(columns);
    std::vector<double> residual(equations.length()), sizes(residual.size());
    equations.product().compare(columns, x, b, fits.data());
    for (const Fit& fit : fits) {
        const Quality quality = fit.backward > tolerance ? equations.look(b, x, residual.data(), sizes.data()) : Quality{fit.backward, fit, fit};
        if (judge(quality, {.equations = tolerance, .rounding = tolerance}) != Verdict::accepted) return false;
        b += equations.length();
        x += equations.length();
    }
    return true;
}

} // namespace

OldFactorMode::OldFactorMode(const Request& request)
{
    const std::int64_t value = request.iparm(Parameter::old_factor), digits = std::abs(value) / 10;
    const std::int64_t kind = request.iparm(Parameter::own_values) == 1 ? std::abs(value) % 10 : std::abs(value);
    wanted = kind != 0;
    conjugate_gradients = kind == 2;
    patient = value < 0;
    if (request.iparm(Parameter::own_values) == 1 && digits != 0) tolerance = std::pow(10.0, double(-digits));
}

bool OldFactorMode::keeps_factor(const Request& request, const Analysis& analysis, const Slot& slot) const
{
    if (!wanted || request.phase / 10 != 2 || request.iparm(Parameter::iteration) < 0 || slot.steps <= (patient ? 0 : 4)) return false;
    if (!patient && (slot.own & (slot.own - 1)) != 0) return false;         // after 1, 2, 4, 8... new factors that were quicker, an old one has a trial
    if (slot.factor->holds != Factor::Holds::factor) return false;          // an inverse can't solve
    return request.iparm(Parameter::determinant) != 1 && gives_solutions(analysis, solve_options(request, analysis.plan));
}

KrylovResult solve_with_old_factor(const Request& r, const Matrix& matrix, const OldFactorMode& mode, const Analysis& analysis, const Factor& factor,
                                   Slot& slot, bool old_factor)
{
    const SolveOptions options = solve_options(r, analysis.plan);
    const auto solve = [&](const double* in, double* out) { vx::solve(analysis, factor, options, r.columns, in, out); };
    double* const x = r.solution();
    const RightSides b(r.values(), r.b, x);
    const double start = wall_seconds();
    solve(b, x);
    const double solved = wall_seconds();
    KrylovOptions krylov{.conjugate_gradients = mode.conjugate_gradients, .tolerance = mode.tolerance, .trace = r.messages != 0};
    const int steps = mode.patient ? krylov.steps : worthwhile_steps(mode.conjugate_gradients, slot.seconds - slot.spent, solved - start);
    if (old_factor) krylov.steps = steps;   // a new factor leaves nothing to give way to

    const System system{matrix, analysis, factor, options};
    Equations equations(system);
    const auto multiply = [&](const double* in, double* out) { equations.product().multiply(r.columns, in, out); };
    const bool complex = is_complex(analysis.plan.type), is_sound = !old_factor && factor.summary.perturbed == 0 && !(complex && mode.conjugate_gradients);
    const bool is_solved = is_sound && are_solutions(equations, 1e-13, r.columns, b, x);        // by the factor of the matrix itself
    KrylovResult result{krylov.steps > 0 ? 0 : -3, is_solved};
    for (int round = 1; !is_solved && result.status == 0; ++round) {
        const KrylovResult next = improve_with_old_factor(krylov, complex, r.n, r.columns, multiply, solve, b, x);
        result.steps += next.steps;
        // Corrections of what is right already are rounding errors, with which an iteration may break down.
        if (next.status != KrylovResult::no_method && are_solutions(equations, 10 * mode.tolerance, r.columns, b, x)) break;
        result.status = next.status == 0 && round == 3 ? -3 : next.status;
        krylov.tolerance *= mode.tolerance;             // as many digits again, with the steps that are left
        krylov.steps -= next.steps;
    }

    slot.steps = result.status == 0 ? steps : 0;
    if (old_factor) slot.spent += wall_seconds() - solved;
    if (result.status != 0 && x == r.b) std::copy_n(+b, r.values(), r.b);           // who solves again needs them
    return result;
}

} // namespace vx
