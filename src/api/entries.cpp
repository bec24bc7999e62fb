// The functions that callers see. Each has one body; its other spellings are aliases of the same address.

#include <algorithm>

#include "api/export.h"
#include "api/options.h"
#include "base/log.h"
#include "vextral.h"
#include "vextral_services.h"

namespace {

/// Releases pass null for what they have no use for.
int value(const int* argument, int otherwise) { return argument ? *argument : otherwise; }

} // namespace

extern "C" {

EXPORT void vextralloginit_c_(void) { vx::log::begin(); }

EXPORT void vextralinit(void* pt, const int* mtype, const int* solver, int* iparm, double* dparm, int* error)
{
    std::fill_n(static_cast<std::uintptr_t*>(pt), 64, 0);
    vx::write_defaults(*mtype, *solver == 1, {iparm}, {dparm});
    if (vx::Iparm{iparm}(vx::Parameter::iterative_solver) == 1) vextralloginit_c_();
    *error = 0;
}

EXPORT void vextral(void* pt, const int* maxfct, const int* mnum, const int* mtype, const int* phase, const int* n, double* a,
                    int* ia, int* ja, int* perm, const int* nrhs, int* iparm, const int* msglvl, double* b, double* x, int* error,
                    double* dparm)
{
    *error = vx::run({.pt = static_cast<std::uintptr_t*>(pt),
                      .factors = value(maxfct, 1),
                      .number = value(mnum, 1),
                      .type = value(mtype, 0),
                      .phase = *phase,
                      .n = value(n, 0),
                      .a = a,
                      .ia = ia,
                      .ja = ja,
                      .perm = perm,
                      .columns = value(nrhs, 1),
                      .iparm = {iparm},
                      .messages = value(msglvl, 0),
                      .b = b,
                      .x = x,
                      .dparm = {dparm}});
}

EXPORT void vextral_ccc_(void* pt, const int* maxfct, const int* mnum, const int* mtype, const int* phase, const int* n, double* a,
                         int* ia, int* ja, int* perm, const int* nrhs, int* iparm, const int* msglvl, double* b, double* x, int* error,
                         const int64_t*, double* dparm)
{
    vextral(pt, maxfct, mnum, mtype, phase, n, a, ia, ja, perm, nrhs, iparm, msglvl, b, x, error, dparm);
}

} // extern "C"

TYPED_SPELLINGS(vextralinit, VEXTRALINIT)
TYPED_SPELLINGS(vextral, VEXTRAL)
ALIAS(vextralinit_f_, vextralinit)
ALIAS(vextral_f_, vextral)
