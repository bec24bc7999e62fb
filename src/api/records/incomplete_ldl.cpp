// Incomplete LDL factors: what goes beyond the functions that all preconditioners have.

#pragma GCC visibility push(default)     // constants have to be declared so; EXPORT comes too late for them
#include "zema.h"
#pragma GCC visibility pop

#include "api/export.h"
#include "krylov/ldl_classes.h"

using namespace vx;

extern "C" {

const char* const zema_preorder_style_names[5] = {order_names[0], order_names[1], order_names[2], order_names[3], order_names[4]};
const char* const zema_condest_strat_names[6] = {strategy_names[0], strategy_names[1], strategy_names[2],
                                                 strategy_names[3], strategy_names[4], strategy_names[5]};

EXPORT precon* precon_mildlt_create_param(int drop_style, int preorder_style, int max_levels, int min_level_size, int max_fill_strat,
                                          int compensation, vec* target, unsigned condest, int small_pivot, int pivot22, int is_complex,
                                          int* iparm, double* dparm, double kappa, double fill, double droptol, double schur_droptol,
                                          double pivot_tol_1x1, double pivot_tol_2x2)
{
    using Slot = MultilevelLdl;
    precon* const M = precon_mildlt_create();
    if (!M) return nullptr;
    M->iparam[Slot::threshold] = drop_style;
    M->iparam[Slot::order] = preorder_style;
    M->iparam[Slot::levels] = max_levels;
    M->iparam[Slot::smallest] = min_level_size;
    M->iparam[Slot::fill_strategy] = max_fill_strat;
    M->iparam[Slot::compensation] = compensation;
    M->reserved1 = target;
    M->rparam[Slot::strategy] = condest;
    M->iparam[Slot::tiny] = small_pivot;
    M->iparam[Slot::pairs] = pivot22;
    M->is_complex = unsigned(is_complex);
    M->direct_iparm = iparm;
    M->direct_dparm = dparm;
    M->rparam[Slot::growth] = kappa;
    M->rparam[Slot::fill] = fill;
    M->rparam[Slot::drop] = droptol;
    M->rparam[Slot::thin] = schur_droptol;
    M->rparam[Slot::tiny_size] = pivot_tol_1x1;
    M->rparam[Slot::pair] = pivot_tol_2x2;
    return M;
}

EXPORT void mildlt_solve_rec(int i, vec* y, precon* P, vec* x)
{
    guarded(0, [&] {
        if (!P || !P->M || !x || !y) throw Failure(ErrorClass::input, 0, "The preconditioner was not set up.");
        static_cast<MultilevelLdl*>(P->M)->apply(i, *x, *y);
        return 0;
    });
}

EXPORT double precon_mildlt_get_mem(precon* P) { return P && P->M ? double(static_cast<MultilevelLdl*>(P->M)->bytes()) : 0; }

} // extern "C"
