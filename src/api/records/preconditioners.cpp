// The preconditioners as C programs see them: a record and four functions for each class, and the table of their names.

#pragma GCC visibility push(default)     // constants have to be declared so; EXPORT comes too late for them
#include "zema.h"
#pragma GCC visibility pop

#include <strings.h>

#include <cstdio>

#include "api/export.h"
#include "api/records/constraint_classes.h"
#include "api/records/multigrid.h"
#include "api/records/pivoted_ldl.h"
#include "krylov/classes.h"

using namespace vx;

namespace {

/// ILU0 for C programs, which find small matrices and their factors on standard output.
struct ShownWithoutFill : WithoutFill {
    // The base class has finished the factorization when this body runs, so printing can't
    // influence the factor.
    ShownWithoutFill(precon& M, const smat& A) : WithoutFill(M, A)
    {
        constexpr unsigned most = 40;                   // rows; more are not printed
        if (A.m > most) return;
        // The print functions take pointers to records that aren't const, so a copy of the record
        // is passed instead of the caller's.
        smat given = A;
        smat_print(&given);
        // The records below only refer to these parts, which have to live until ldu_print returns.
        const CroutFactor::Parts made = parts();
        smat lower = view(made.lower), upper = view(made.upper);
        vec diagonal = view(std::span(made.diagonal));
        ldu factor{&lower, &upper, &diagonal};
        ldu_print(&factor);
    }
};

} // namespace

// Lets a braced list with commas pass as a single macro argument: LIST(1, 2) becomes {1, 2}.
#define LIST(...) {__VA_ARGS__}
// The word in the `transposed` column of the class list chooses one of these three by token
// pasting: SAME enters the normal solve again, NONE a null pointer, and OWN a separate transposed
// solve.
#define SAME_OF(State, solve) solve
#define NONE_OF(State, solve) nullptr
#define OWN_OF(State, solve) (apply<State, true>)

extern "C" {

// classes.def expands this for each class. The initializer goes by position and has to follow the
// order of the fields in precon. create() names the record before its definition, so the header
// must declare it.
#define CLASS(State, stem, apply_name, record, table_name, class_name, transposed, wants, reals, integers)                     \
    EXPORT vec* apply_name(vec* y, precon* M, vec* x) { return apply<State>(y, M, x); }                                        \
    EXPORT int precon_##stem##_setup(precon* M, smat* A) { return set_up<State, (wants)>(M, A); }                              \
    EXPORT void precon_##stem##_free(precon* M, int phase) { release<State>(M, phase); }                                       \
    EXPORT precon* precon_##stem##_create(void) { return create<State>(record); }                                              \
    const precon record = {class_name, apply_name, transposed##_OF(State, apply_name), precon_##stem##_create,                 \
                                  precon_##stem##_setup, precon_##stem##_free, nullptr, nullptr, nullptr, nullptr,             \
                                  reals, integers, 0, 0, nullptr, nullptr, nullptr, nullptr, nullptr};
#include "krylov/classes.def"
#undef CLASS

// ---- The identity, which needs no set-up --------------------------------------------------------------------------------------

EXPORT vec* precon_dummy(vec* y, precon*, vec* x) { return filled(y, x, copy_values); }
// The identity has no state behind M, so the phase makes no difference and the record is all there
// is to free.
EXPORT void precon_dummy_free(precon* M, int) { std::free(M); }
EXPORT precon* precon_dummy_create(void) { return create(dummy_class); }
// The identity is its own transpose, hence the same function twice. The null in place of a set-up
// makes precon_setup report success at once.
const precon dummy_class = {"DUMMY", precon_dummy, precon_dummy, precon_dummy_create, nullptr, precon_dummy_free, nullptr, nullptr,
                            nullptr, nullptr, {1e-3}, {20}, 0, 0, nullptr, nullptr, nullptr, nullptr, nullptr};

// ---- Preconditioners of any class ---------------------------------------------------------------------------------------------

const precon_table_entry preconditioners[zema_preconditioners] = {
#define TABLE_ONLY
#define CLASS(State, stem, apply_name, record, table_name, ...) {table_name, precon_##stem##_create},
#include "krylov/classes.def"
#undef CLASS
#undef TABLE_ONLY
};

// Upper and lower case don't matter. Each call makes a new record for the caller; a null or
// unknown name gives null without a message.
EXPORT precon* precon_new_by_name(const char* name)
{
    for (const precon_table_entry& row : preconditioners)
        if (name && strcasecmp(name, row.name) == 0) return row.create();
    return nullptr;
}

EXPORT int precon_setup(precon* M, smat* A)
{
    // Returns what the class's own set-up returns, 1 if the class needs none, and 0 if M is
    // missing. M->A is set only after a result other than 0.
    if (M && M->setup) {
        const int made = M->setup(M, A);
        if (made) M->A = A;                             // callers' own classes may not say so themselves
        return made;
    }
    if (M) LOG_DEBUG("No setup necessary.");
    else log::error("A preconditioner is missing.");
    return M != nullptr;
}

EXPORT vec* precon_solve(vec* y, precon* M, vec* x)
{
    return filled(y, x, [&](vec x, vec& y) { precondition(M, x, y); });
}

EXPORT vec* precon_solve_trans(vec* y, precon* M, vec* x)
{
    return filled(y, x, [&](vec x, vec& y) { precondition_transposed(M, x, y); });
}

EXPORT void precon_free(precon* M, int phase)
{
    // The class decides what the phase releases, so M may be gone after this call.
    if (M) M->free(M, phase);
}

ALIAS(precon_spaione_setup_sparse, precon_spaione_setup)

// ---- Creation with parameters -------------------------------------------------------------------------------------------------

EXPORT precon* precon_sor_create_param(int sweeps, double omega)
{
    return with_parameters(precon_sor_create(), {sweeps}, {omega});
}

EXPORT precon* precon_augblock_create_param(void) { return precon_augblock_create(); }

EXPORT precon* precon_blocklu_create_param(unsigned nb, const unsigned* sizes)
{
    // The check comes before the record is made, so there is nothing to free when it fails.
    if (nb > 4) {
        log::error("There can't be more than four blocks.");
        return nullptr;
    }
    precon* const M = with_parameters(precon_blocklu_create(), {int(nb)});
    // The sizes follow their number: three blocks of 5, 6 and 7 rows give iparam the values 3, 5,
    // 6, 7. Without sizes those entries stay as they were created.
    if (M && sizes) std::copy_n(sizes, nb, M->iparam + 1);
    return M;
}

EXPORT precon* precon_block_gs_create_param(unsigned nb, const unsigned* sizes, unsigned kind, double omega)
{
    return guarded<precon*>(nullptr, [&]() -> precon* {
        // kind is used as an index into the names in the next statement, so it has to be checked
        // first.
        require(kind < std::size(BlockRelaxation::names), "Unknown method.");
        const char* const name = BlockRelaxation::names[kind];
        log::status("Setting up BLOCK GS preconditioner (%d, %s, %f)", int(nb), name, omega);
        Owned<int> given;
        if (sizes) {
            // The array begins with the number of blocks: sizes 4 and 6 are stored as 2, 4, 6.
            // Adding 1 after the conversion to size_t keeps the largest nb from wrapping to 0.
            given = allocated<int>(std::size_t(nb) + 1);
            given.get()[0] = int(nb);
            std::copy_n(sizes, nb, given.get() + 1);
        }
        precon* const M = with_parameters(precon_block_gs_create(), {int(nb), int(kind)}, {omega});
        if (!M) return nullptr;
        std::snprintf(M->name, sizeof M->name, "BLOCK-%s", name);
        // The array passes to the record as the last step. Until then `given` owns it and frees it
        // if the record can't be made.
        M->prep = given.release();
        return M;
    });
}

}
