// The preconditioners as C programs see them: a record and four functions for each class, and the table of their names.

#pragma GCC visibility push(default)     // constants have to be declared so; EXPORT comes too late for them
#include "zema.h"
#pragma GCC visibility pop

#include <strings.h>

#include "api/export.h"
#include "krylov/classes.h"

using namespace vx;

#define LIST(...) {__VA_ARGS__}
#define SAME_OF(solve) solve
#define NONE_OF(solve) nullptr
#define OWN_OF(solve) solve##_transposed

extern "C" {

vec* precon_mps_diag_transposed(vec* y, precon* M, vec* x);

#define CLASS(State, stem, apply_name, record, table_name, class_name, transposed, wants, reals, integers)                     \
    EXPORT vec* apply_name(vec* y, precon* M, vec* x) { return apply<State, &State::apply>(y, M, x); }                         \
    EXPORT int precon_##stem##_setup(precon* M, smat* A) { return set_up<State, (wants)>(M, A); }                              \
    EXPORT void precon_##stem##_free(precon* M, int phase) { release<State>(M, phase); }                                       \
    EXPORT precon* precon_##stem##_create(void) { return create(record); }                                                     \
    const precon record = {class_name, apply_name, transposed##_OF(apply_name), precon_##stem##_create,                 \
                                  precon_##stem##_setup, precon_##stem##_free, nullptr, nullptr, nullptr, nullptr,             \
                                  reals, integers, 0, 0, nullptr, nullptr, nullptr, nullptr, nullptr};
#include "krylov/classes.def"
#undef CLASS

const precon_table_entry preconditioners[30] = {
#define TABLE_ONLY
#define CLASS(State, stem, apply_name, record, table_name, ...) {table_name, precon_##stem##_create},
#include "krylov/classes.def"
#undef CLASS
#undef TABLE_ONLY
};

EXPORT precon* precon_new_by_name(const char* name)
{
    for (const precon_table_entry& row : preconditioners)
        if (name && strcasecmp(name, row.name) == 0) return row.create();
    return nullptr;
}

}
