// Krylov methods as C programs see them: functions on records, and objects that choose one by its name.

#pragma GCC visibility push(default)     // constants have to be declared so; EXPORT comes too late for them
#include "zema.h"
#pragma GCC visibility pop

#include <limits>

#include "api/export.h"
#include "krylov/methods.h"

using namespace vx;

namespace {

void require(bool condition, const char* otherwise)
{
    if (!condition) throw Failure(ErrorClass::input, 0, otherwise);
}

void check(const smat* A, const vec* x, const vec* b)
{
    require(A && A->a && x && b, "A solver needs a matrix with values and two vectors.");
    require(A->m == A->n && A->m == x->n && A->m == b->n, "The sizes of matrix and vectors differ.");
    require(A->is_complex == x->is_complex && A->is_complex == b->is_complex, "Real and complex values don't go together.");
}

/// Writes down what a solver object has to show.
void report(solver* s, const Outcome& outcome, const std::vector<double>& history)
{
    if (!s) return;
    s->residual = outcome.residual;
    s->iterations = unsigned(outcome.iterations);
    vec* const to = s->res_history;
    if (!to) return;
    if (s->iterations > to->n_alloc) {
        auto longer = allocated<double>(s->iterations);
        std::free(std::exchange(to->v, longer.release()));
        to->n_alloc = s->iterations;
    }
    to->n = s->iterations;
    for (unsigned k = 0; k < to->n; ++k) to->v[k] = k < history.size() ? history[k] : outcome.residual;
}

/// Runs a method. What it can't work with leaves x alone and gives 0 steps and an infinite residual.
template <class Solve> Outcome run(smat* A, vec* x, vec* b, solver* s, Options options, Solve&& solve)
{
    Outcome outcome{0, std::numeric_limits<double>::infinity(), int(ErrorClass::input)};
    std::vector<double> history;
    guarded(0, [&] {
        try {
            check(A, x, b);
            if (s && s->res_history) options.history = &history;
            outcome = solve(options);
        } catch (const std::bad_alloc&) {
            outcome.status = int(ErrorClass::memory);
            throw;
        }
        return 0;
    });
    guarded(0, [&] { return report(s, outcome, history), 0; });
    return outcome;
}

/// For methods that take real and complex values.
#define EITHER(method) [&](const Options& o) {                                                                                 \
        return with_values(A->is_complex, [&]<class T>() { return method<T>(entries<T>(*A), values<T>(*x), values<T>(*b), M, o); }); \
    }

} // namespace

extern "C" {

EXPORT int solve_sqmr_param(smat* A, vec* x, vec* xbest, vec* b, precon* M, int maxiter, int max_noimpr, int* status, unsigned criterion,
                            solver* s, double epsilon)
{
    const Options options{epsilon, maxiter, max_noimpr, criterion, 0, xbest};
    const Outcome outcome = run(A, x, b, s, options, EITHER(solve_sqmr));
    if (status) *status = outcome.status;
    return outcome.iterations;
}

EXPORT int solve_sqmr(smat* A, vec* x, vec* b, precon* M, int maxiter, solver* s, double epsilon)
{
    return solve_sqmr_param(A, x, nullptr, b, M, maxiter, 5, nullptr, 0, s, epsilon);
}


EXPORT int solve_bicgstab_param(smat* A, vec* x, vec* xbest, vec* b, precon* M, int maxiter, int max_noimpr, unsigned criterion, solver* s,
                                double epsilon)
{
    return run(A, x, b, s, {epsilon, maxiter, max_noimpr, criterion, 0, xbest}, EITHER(solve_bicgstab)).iterations;
}

EXPORT int solve_bicgstab(smat* A, vec* x, vec* b, precon* M, int maxiter, solver* s, double epsilon)
{
    return solve_bicgstab_param(A, x, nullptr, b, M, maxiter, maxiter, 0, s, epsilon);
}

EXPORT int solve_pcg_param(smat* A, vec* x, vec* xbest, vec* b, precon* M, int maxiter, int max_noimpr, unsigned criterion, solver* s,
                           double epsilon)
{
    return run(A, x, b, s, {epsilon, maxiter, max_noimpr, criterion, 0, xbest}, EITHER(solve_pcg)).iterations;
}

EXPORT int solve_pcg(smat* A, vec* x, vec* b, precon* M, int maxiter, solver* s, double epsilon)
{
    return solve_pcg_param(A, x, nullptr, b, M, maxiter, maxiter, 0, s, epsilon);
}

EXPORT unsigned solve_gmres_param(smat* A, vec* x, vec* xbest, vec* b, precon* M, int maxiter, int max_noimpr, unsigned criterion, int m,
                                  solver* s, double epsilon)
{
    return unsigned(run(A, x, b, s, {epsilon, maxiter, max_noimpr, criterion, m, xbest}, EITHER(solve_gmres)).iterations);
}

EXPORT int solve_gmres(smat* A, vec* x, vec* b, precon* M, int maxiter, solver* s, double epsilon)
{
    return int(solve_gmres_param(A, x, nullptr, b, M, maxiter, maxiter, 0, 100, s, epsilon));
}

}
