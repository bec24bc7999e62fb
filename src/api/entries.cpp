// The functions that callers see. Each has one body; its other spellings are aliases of the same address.

#include <algorithm>

#include "api/export.h"
#include "vextral.h"

extern "C" EXPORT void vextralinit(void* pt, const int*, const int*, int*, double*, int* error)
{
    std::fill_n(static_cast<void**>(pt), 64, nullptr);
    *error = 0;
}

extern "C" EXPORT void vextral(void*, const int*, const int*, const int*, const int*, const int*, double*, int*, int*, int*,
                               const int*, int*, const int*, double*, double*, int* error, double*)
{
    *error = -7;
}

ALIAS(vextralinit_, vextralinit)
ALIAS(vextral_, vextral)
