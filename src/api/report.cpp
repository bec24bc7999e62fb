#include "api/report.h"

#include <cstdio>
#include <cstdlib>

namespace vx {

namespace {

const char* name_of(ErrorClass kind)
{
    switch (kind) {
    case ErrorClass::input: return "sequence_ido,parameters ";
    case ErrorClass::memory: return "insufficient_memory     ";
    case ErrorClass::ordering: return "reordering_phase        ";
    case ErrorClass::numerical: return "numerical_factorization ";
    case ErrorClass::matching: return "prereordering_mtype11,13";
    case ErrorClass::overflow: return "32-bit overflow problem ";
    default: return "internal_error,unclass. ";
    }
}

} // namespace

int report_failure(const Request& request, const Failure& failure)
{
    if (request.phase < 0 && request.phase != -22) {
        std::printf("*** error vextral: internal error \n");
        std::fflush(stdout);
        return int(failure.kind);
    }
    if (request.messages == 0) return failure.kind == ErrorClass::input ? int(ErrorClass::internal) : int(failure.kind);
    std::fprintf(stderr, "[VEXTRAL] *** error VEXTRAL  (%s) error_num= %d\n", name_of(failure.kind), failure.detail);
    if (*failure.what()) std::fprintf(stderr, "%s\n", failure.what());
    std::fflush(stderr);
    return int(failure.kind);
}

} // namespace vx
