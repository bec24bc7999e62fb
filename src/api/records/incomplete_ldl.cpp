// Incomplete LDL factors: what goes beyond the functions that all preconditioners have.

#pragma GCC visibility push(default)     // constants have to be declared so; EXPORT comes too late for them
#include "zema.h"
#pragma GCC visibility pop

#include <vector>

#include "api/export.h"
#include "api/records/records.h"
#include "krylov/ldl_classes.h"

using namespace vx;

namespace {

/// A new matrix from what ILDLT_BK holds.
template <class Make> smat* matrix_of(const precon* P, Make&& make)
{
    return guarded<smat*>(nullptr, [&] {
        require(P && P->M, "The preconditioner was not set up.");
        // The cast takes P->M for a NeighbourLdl without a check, so P must come from
        // precon_ildlt_bk_create or the function with parameters below.
        return new_matrix(make(static_cast<const NeighbourLdl*>(P->M)->factor()));
    });
}

} // namespace

extern "C" {

// In C++ a constant at this level is visible only within its own file unless an earlier
// declaration makes it extern. The include of zema.h above must therefore stay.
const char* const zema_preorder_style_names[5] = {order_names[0], order_names[1], order_names[2], order_names[3], order_names[4]};
const char* const zema_condest_strat_names[6] = {strategy_names[0], strategy_names[1], strategy_names[2],
                                                 strategy_names[3], strategy_names[4], strategy_names[5]};

EXPORT precon* precon_mildlt_create_param(int drop_style, int preorder_style, int max_levels, int min_level_size, int max_fill_strat,
                                          int compensation, vec* target, unsigned condest, int small_pivot, int pivot22, int is_complex,
                                          int* iparm, double* dparm, double kappa, double fill, double droptol, double schur_droptol,
                                          double pivot_tol_1x1, double pivot_tol_2x2)
{
    // Parameters go by their place in the two lists, which differs from the order of the
    // arguments. The seventh real number is a fixed 0, and condest travels as the eighth.
    precon* const M = with_parameters(precon_mildlt_create(),
                                      {drop_style, small_pivot, max_fill_strat, pivot22, preorder_style, max_levels, min_level_size, compensation},
                                      {droptol, pivot_tol_1x1, fill, kappa, schur_droptol, pivot_tol_2x2, 0, double(condest)});
    if (!M) return nullptr;
    // Only the pointers are kept. target, iparm and dparm belong to the caller and must live as
    // long as M uses them.
    M->reserved1 = target;
    M->is_complex = unsigned(is_complex);
    M->direct_iparm = iparm;
    M->direct_dparm = dparm;
    return M;
}

EXPORT void mildlt_solve_rec(int i, vec* y, precon* P, vec* x)
{
    // The function returns nothing, so a caller cannot tell from it that the solve failed. Here x
    // is the input and y the result, though y comes first.
    guarded(0, [&] {
        require(P && P->M && x && y, "The preconditioner was not set up.");
        static_cast<MultilevelLdl*>(P->M)->apply(i, *x, *y);
        return 0;
    });
}

// 0 means that there is no preconditioner or that it has not been set up. The cast relies on P
// being of the mildlt kind.
EXPORT double precon_mildlt_get_mem(precon* P) { return P && P->M ? double(static_cast<MultilevelLdl*>(P->M)->bytes()) : 0; }

EXPORT precon* precon_cholesky_create_param(unsigned drop_style, double droptol)
{
    return with_parameters(precon_cholesky_create(), {int(drop_style)}, {droptol});
}

EXPORT precon* precon_ldlt_create_param(unsigned drop_style, double droptol)
{
    return with_parameters(precon_ldlt_create(), {int(drop_style)}, {droptol});
}

EXPORT precon* precon_ildlt_bk_create_param(unsigned drop_style, unsigned pivot22_strategy, unsigned maxfill_strategy, unsigned precious_mode,
                                            double fill, double droptol, double min_pivot)
{
    // The second integer is a fixed 0, and min_pivot stands before fill in the list although it is
    // the last argument.
    return with_parameters(precon_ildlt_bk_create(),
                           {int(drop_style), 0, int(maxfill_strategy), int(precious_mode), int(pivot22_strategy)}, {droptol, min_pivot, fill});
}

EXPORT precon* precon_ildltpm_create_param(unsigned drop_style, unsigned fill_strategy, perm* p, double droptol, double fill)
{
    precon* const M = with_parameters(precon_ildltpm_create(), {int(drop_style), int(fill_strategy)}, {droptol, fill});
    // The permutation is not copied here, so the caller must keep it while M is in use.
    if (M) M->reserved2 = p;
    return M;
}

EXPORT smat* precon_ildlt_bk_get_D(precon* P)
{
    return matrix_of(P, [](const LdlView<double>& f) { return pivots(f); });
}

EXPORT smat* precon_ildlt_bk_get_L(precon* P)
{
    // The factor is given out in its upper form, which is the transpose of L.
    return matrix_of(P, [](const LdlView<double>& f) { return upper_factor(f); });
}

EXPORT double precon_ildlt_bk_get_mem(precon* P) { return P && P->M ? static_cast<const NeighbourLdl*>(P->M)->bytes() : 0; }
EXPORT double precon_ildltpm_get_mem(precon* P) { return P && P->M ? static_cast<const OrderedLdl*>(P->M)->bytes() : 0; }

EXPORT void smat_fw_bw_solve_llt(smat* G, vec* y, vec* x)
{
    guarded(0, [&] {
        require(G && y && x && G->m == x->n && y->n == x->n, "The vectors have another length than the factor.");
        require(G->a, "The factor has no values.");
        // The work is done on a copy, so y and x may be the same vector, and y keeps its old
        // values if a check fails halfway.
        std::vector<double> z(x->v, x->v + x->n);
        // G holds the upper factor by rows, so its rows are the columns of L. As soon as z[i] is
        // known, its share is taken from the later entries. With rows (2, 1) and (3) and x = (4,
        // 11), z becomes 2 and then (11 - 2) / 3 = 3.
        for (unsigned i = 0; i < G->m; ++i) {
            // The division below takes the first entry of the row for the diagonal. The backward
            // sweep relies on the same order and does not check again.
            require(G->ia[i] < G->ia[i + 1] && G->ja[G->ia[i]] == i, "Each row must begin with its diagonal entry.");
            z[i] /= G->a[G->ia[i]];
            for (unsigned k = G->ia[i] + 1; k < G->ia[i + 1]; ++k) z[G->ja[k]] -= G->a[k] * z[i];
        }
        // Going backwards, row i needs the finished entries behind it. In the example z[1] = 3 / 3
        // = 1 and z[0] = (2 - 1) / 2 = 0.5. The test before the decrement lets the unsigned i end
        // at 0.
        for (unsigned i = G->m; i-- > 0;) {
            for (unsigned k = G->ia[i] + 1; k < G->ia[i + 1]; ++k) z[i] -= G->a[k] * z[G->ja[k]];
            z[i] /= G->a[G->ia[i]];
        }
        std::copy(z.begin(), z.end(), y->v);
        return 0;
    });
}

// ---- Along a dissection ----------------------------------------------------------------------------------------------------------

EXPORT precon* precon_parildlt_create_param(perm* ddist, int p5, int drop_style, int small_pivot, int p3, int condest, int fill_strategy, perm* p,
                                            double droptol, double pivot_tol, double r3, double fill)
{
    // The place in the lists decides here too: p3, condest and p5 follow one another as the last
    // integers.
    precon* const M = with_parameters(precon_parildlt_create(), {drop_style, fill_strategy, small_pivot, p3, condest, p5},
                                      {droptol, fill, pivot_tol, r3});
    if (!M) return nullptr;
    // Both permutations are kept as pointers and stay the property of the caller.
    M->reserved1 = ddist;
    M->reserved2 = p;
    return M;
}

EXPORT void precon_parildlt_factorize(precon* P, smat* A, perm* ddist)
{
    if (!P) return;
    // Setup takes only P and A, so ddist has to be stored in P beforehand. The former pointer is
    // replaced and not freed.
    P->reserved1 = ddist;
    precon_parildlt_setup(P, A);
}

// From count / 2 on, nodes have no others below them.

EXPORT int build_subtree_list(int k, int count, int* list, int* pos)
{
    // Numbers are appended from *pos on, so the caller sets *pos first and provides the room. A
    // node comes before those below it: k = 0 with count 7 gives 0, 1, 3, 4, 2, 5, 6. The new *pos
    // is returned.
    if (k < 0 || k >= count) return *pos;
    list[(*pos)++] = k;
    if (k >= count / 2) return *pos;
    // With an even count the last inner node has one child; the other number equals count and is
    // turned away by the range test.
    build_subtree_list(2 * k + 1, count, list, pos);
    return build_subtree_list(2 * k + 2, count, list, pos);
}

EXPORT void build_subtree_list_postorder(int k, int count, int* list, int* pos)
{
    if (k < 0 || k >= count) return;
    if (k < count / 2) {
        // Both subtrees are written before the node itself, so k = 0 with count 7 gives 3, 4, 1,
        // 5, 6, 2, 0. Work that needs the children finished can follow this order.
        build_subtree_list_postorder(2 * k + 1, count, list, pos);
        build_subtree_list_postorder(2 * k + 2, count, list, pos);
    }
    list[(*pos)++] = k;
}

EXPORT vec* parildlt_fw_bw_solve_ldlt(parildlt_state* state, vec* y, vec* x, perm* p)
{
    // The arguments of the lambda hide those outside: in it x is the input and y the vector to be
    // filled.
    return filled(y, x, [&](const vec& x, vec& y) {
        require(state, "There is no factor.");
        reinterpret_cast<DissectedLdl*>(state)->apply(x, y, p);
    });
}

// The state must be part of a Kept object, as it is deleted under that type. A null pointer stays
// null through both casts, and deleting it does nothing.
EXPORT void precon_parildlt_fact_free(parildlt_state* state) { delete static_cast<Kept<DissectedLdl>*>(reinterpret_cast<DissectedLdl*>(state)); }

/// Each row begins with a zero on the diagonal.
EXPORT smat* precon_parildlt_get_L(parildlt_state* state)
{
    return guarded<smat*>(nullptr, [&] {
        require(state, "There is no factor.");
        return new_matrix(with_diagonal<double>(reinterpret_cast<DissectedLdl*>(state)->factor().L));
    });
}

EXPORT smat* precon_parildlt_get_D(parildlt_state* state)
{
    return guarded<smat*>(nullptr, [&] {
        require(state, "There is no factor.");
        // The matrix is a new one made from the factor, so it does not depend on the state
        // afterwards.
        return new_matrix(pivots<double>(reinterpret_cast<DissectedLdl*>(state)->factor()));
    });
}

// This is the stored pointer itself and not a copy, so the caller gets nothing new to free.
EXPORT perm* precon_parildlt_get_perm(precon* P) { return P ? static_cast<perm*>(P->reserved2) : nullptr; }
// Without an argument there is nothing to measure; -1 cannot be mistaken for a size.
EXPORT double precon_parildlt_get_mem(void) { return -1; }

} // extern "C"
