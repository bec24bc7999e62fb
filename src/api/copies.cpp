// Handles that share an analysis, and with it the factors made so far until one of them factorizes again.

#include <algorithm>
#include <new>

#include "api/export.h"
#include "api/handle.h"
#include "vextral.h"

namespace vx {

namespace {

/// What was in `to` is not released. Without memory it becomes a fresh handle.
void copy_handle(const std::uintptr_t* from, std::uintptr_t* to)
{
    std::fill_n(to, 64, 0);
    Handle* const handle = any_handle(from);
    if (!handle) return;
    const std::lock_guard lock(handle->mutex);              // others may be solving
    try {
        to[1] = reinterpret_cast<std::uintptr_t>(new Handle(*handle));
        to[0] = from[0];
    } catch (const std::bad_alloc&) {
    }
}

} // namespace

} // namespace vx

extern "C" {

EXPORT int vextral_copy_symbolic_factor_single(const void* source, void* copy, const int* source_iparm, int* copy_iparm,
                                               const double* source_dparm, double* copy_dparm, const int*, const int*)
{
    std::copy_n(source_iparm, 64, copy_iparm);
    std::copy_n(source_dparm, 64, copy_dparm);
    vx::copy_handle(static_cast<const std::uintptr_t*>(source), static_cast<std::uintptr_t*>(copy));
    return 0;
}

EXPORT void vextral_delete_symbolic_factor_single(void* pt, const int*) { vx::release(static_cast<std::uintptr_t*>(pt)); }

EXPORT void vextral_copy_symbolic_factor(void* pt, int* iparm, double* dparm, const int* n, const int* maxfct, const int* count)
{
    for (int k = 1; k < *count; ++k)
        vextral_copy_symbolic_factor_single(pt, static_cast<std::uintptr_t*>(pt) + 64 * k, iparm, iparm + 64 * k, dparm,
                                            dparm + 64 * k, n, maxfct);
}

} // extern "C"

MORE_SPELLINGS(vextral_copy_symbolic_factor, VEXTRAL_COPY_SYMBOLICFACTOR, vextral_copy_symbolic_factor)
ALIAS(vextral_copy_symbolic_factor1, vextral_copy_symbolic_factor)
