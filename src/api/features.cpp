// Functions that do nothing: programs look whether they are there, and know what this library can do.

#include "api/export.h"
#include "vextral.h"
#include "vextral_services.h"

extern "C" {

EXPORT void vextral_exist_parallel(void) {}
EXPORT void vextral_ipopt_newinterface(void) {}

} // extern "C"

MORE_SPELLINGS(vextral_exist_parallel, VEXTRAL_EXIST_PARALLEL, vextral_exist_parallel)
ALIAS(vextral_exist_parallel_f_, vextral_exist_parallel)
MORE_SPELLINGS(vextral_ipopt_newinterface, VEXTRAL_IPOPT_NEWINTERFACE, vextral_ipopt_newinterface)
ALIAS(vextral_ipopt_newinterface_f_, vextral_ipopt_newinterface)
