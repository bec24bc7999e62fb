// The iterative mode as the direct solver calls it, for callers who set its parameters themselves.

#include <cstdio>
#include <utility>

#include "api/export.h"
#include "krylov/adaptive_solver.h"

using namespace vx;

namespace {

/// Serves all callers.
AdaptiveSolver& shared_solver()
{
    // Built on the first call and kept until the program ends, so that what one phase leaves in it
    // is there for the next call, whichever record that call brings.
    static AdaptiveSolver solver;
    return solver;
}

// Callers may pass NULL for a result they don't want.
template <class T> void write(T* to, T value)
{
    if (to) *to = value;
}

/// The reason stands on standard output when messages are wanted.
template <class Work> int reported(int print_level, Work&& work) noexcept
{
    // It needs a name: an unnamed object would be gone at the end of this line, but this one lasts
    // until work() and the handlers are done.
    const NoTraps none;
    try {
        return work();
    } catch (const Failure& failure) {
        // The text goes through "%s", so a percent sign in it isn't read as a format.
        if (print_level > 0) std::printf("%s", failure.what());
        return int(failure.kind);
    } catch (const std::bad_alloc&) {
        return int(ErrorClass::memory);
    } catch (...) {
        // Without this last handler any other exception would meet noexcept and end the program
        // instead of giving the C caller a code.
        return int(ErrorClass::internal);
    }
}

} // namespace

extern "C" {

EXPORT int InitZemaPars(int flag, zema_pars* pars)
{
    write_defaults(*pars, flag != 0);
    return 1;
}

EXPORT int SetZemaPars(zema_pars* pars, unsigned solver_type, int maxiter, int MaxItersNoImprovement, int restart,
                       unsigned stop_criterion, unsigned reserved, unsigned debug_break, int precon_type, int fill,
                       unsigned fill_max_mode, int print_level, double tol, double drop_tol)
{
    pars->solver_type = solver_type;
    pars->maxiter = maxiter;
    pars->MaxItersNoImprovement = MaxItersNoImprovement;
    pars->restart = restart;
    pars->stop_criterion = stop_criterion;
    pars->reserved = reserved;
    pars->debug_break = debug_break;
    pars->precon_type = precon_type;
    pars->fill = fill;
    pars->fill_max_mode = fill_max_mode;
    pars->print_level = print_level;
    pars->tol = tol;
    pars->drop_tol = drop_tol;
    return 1;
}

EXPORT int FreeZemaPars(zema_pars* pars)
{
    // Each pointer is emptied as its block is freed, so the record, which stays the caller's,
    // keeps no stale address and a second call doesn't free a block twice.
    perm_free(std::exchange(pars->perm, nullptr));
    std::free(std::exchange(pars->buffer, nullptr));
    return 1;
}

EXPORT int IterativeZemaScalar(int, zema_pars* pars, int n, int is_complex, int mtype, int* ia, int* ja, double* a, double* b, int phase,
                               int sol_in_b, double* x, zema_info* info, int* neg_expected, int* out_perturbed, int* out_pos,
                               int* out_neg, double* out_logdet, int* out_nnz, double* norm_ratio, int* status_out)
{
    const log::Level level(pars->print_level > 0 ? 2 : 0);
    // Phase -1 isn't in the list on the next line, so after the release the call ends there with
    // 0.
    if (phase == -1) shared_solver().release();
    if (phase != 11 && phase != 12 && phase != 13 && phase != 22 && phase != 23 && phase != 33) return 0;
    return reported(pars->print_level, [&] {
        const IterativeResult result = shared_solver().run(*pars, {.phase = phase, .type = mtype, .is_complex = is_complex != 0, .n = n,
                                                                   .ia = ia, .ja = ja, .a = a, .b = b, .x = x,
                                                                   .expected_negative = neg_expected ? *neg_expected : 0});
        // The numbers of the factorization are written before the solution is looked at, so a run
        // that only prepared still delivers them.
        if (result.prepared) {
            write(out_perturbed, result.perturbed);
            write(out_pos, result.positive);
            write(out_neg, result.negative);
            write(out_logdet, result.log_determinant);
            write(out_nnz, result.entries);
        }
        // From here on there is a solution; without one, b, info, norm_ratio and status_out stay
        // untouched.
        if (!result.solved) return 0;
        // This changes the caller's own record, whatever patience it was set to before.
        if (pars->solver_type == code::bicgstab) pars->MaxItersNoImprovement = patience_of_bicgstab;
        write(norm_ratio, result.residual);
        write(status_out, result.steps);
        if (info) *info = {unsigned(result.steps), result.residual, 0, 0, 0, result.kilobytes, 0};
        // A complex number takes two doubles, so n = 3 copies six of them. Only the value 1 asks
        // for this; x holds the solution in any case.
        if (sol_in_b == 1) std::copy_n(x, std::size_t(n) * (is_complex ? 2 : 1), b);
        return result.status;
    });
}

} // extern "C"
