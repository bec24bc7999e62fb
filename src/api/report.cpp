#include "api/report.h"

#include <cstdio>
#include <cstdlib>
#include <string>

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

const char* name_of(Area area)
{
    switch (area) {
    case Area::control: return "BASIC   ";
    case Area::slots: return "FACT_ADR";
    case Area::ordering: return "STRUC_S0";
    case Area::adjacency: return "STRUC_S1";
    case Area::symbolic: return "STRUC_S2";
    case Area::structure: return "STRUC_FI";
    case Area::buffer: return "LOC_INT2";
    case Area::schedule: return "UP_UPLEN";
    case Area::factor: return "FACT_L&U";
    case Area::work: return "WORK_R0 ";
    case Area::iteration: return "CGS_ARR ";
    }
    return "";
}

std::string explain_memory(const Request& r, const Failure& failure)
{
    const int peak = r.iparm(Parameter::peak_memory), kept = r.iparm(Parameter::kept_memory);
    std::string text = std::string("*** error vextral (memory allocation) ") + name_of(Area(failure.detail / -100));
    if (failure.bytes > 0)
        text += ", size to allocate: " + std::to_string(failure.bytes) + " bytes\ntotal memory wanted here: " +
                std::to_string(failure.bytes / 1024 + 1 + kept) + " kbyte";
    return text + "\nsymbolic (max): " + std::to_string(peak) + " symbolic (permanent): " + std::to_string(kept) +
           " real(incl. 1 factor):";
}

std::string explain_numerical(const Request& r, const Failure& failure)
{
    if (failure.detail == -112)
        return "[VEXTRAL] *** error vextral: iterative refinement contraction rate greater 0.9,\n" +
               explain_numerical(r, {failure.kind, 0});
    if (*failure.what() && failure.detail != -1) return "";     // it had nothing to do with pivots
    if (failure.detail == -3 || r.iparm(Parameter::iteration) < 0)
        return "[VEXTRAL] *** error vextral: cgs error iparam(20) " + std::to_string(r.iparm(Parameter::iteration));
    if (is_positive(MatrixType(r.type))) return "[VEXTRAL] *** error vextral: zero or neg. pivot, A not spd";
    return "[VEXTRAL] *** error vextral: zero pivot";
}

/// The lines that belong to a kind of failure, beside the text that it brings along.
std::string explain(const Request& request, const Failure& failure)
{
    switch (failure.kind) {
    case ErrorClass::memory: return explain_memory(request, failure);
    case ErrorClass::ordering:
    case ErrorClass::overflow: return "*** error vextral: reordering, symb. factorization";
    case ErrorClass::numerical: return explain_numerical(request, failure);
    case ErrorClass::matching:
        return "*** error vextral: preordering failed after " + std::to_string(std::abs(failure.detail)) + " neqns out of " +
               std::to_string(request.n) + "\nstruct. sing. or input/parameter problem (matrixtype 11,13)";
    default: return "";
    }
}

void print_explanation(const Request& request, const Failure& failure)
{
    const auto print = [](const std::string& text) { std::fprintf(stderr, "%s%s", text.c_str(), text.empty() ? "" : "\n"); };
    // What is wrong with a pivot has been said where only positive ones will do.
    const bool said = failure.kind == ErrorClass::numerical && failure.detail == -1 && is_positive(MatrixType(request.type));
    const std::string own = said ? "" : failure.what();
    const bool complete = own.empty() || own[0] == '[' || own[0] == '*';
    print(explain(request, failure));
    print((complete ? "" : "[VEXTRAL] *** error vextral: ") + own);
}

} // namespace

int report_failure(const Request& request, const Failure& failure)
{
    if (request.phase < 0 && request.phase != -22) {
        std::puts("*** error vextral: internal error ");
        std::fflush(stdout);
        return int(failure.kind);
    }
    const bool hidden = failure.kind == ErrorClass::input && request.phase >= 0;
    if (request.messages == 0) return int(hidden ? ErrorClass::internal : failure.kind);

    std::fprintf(stderr, "[VEXTRAL] *** error VEXTRAL  (%s) error_num= %d\n", name_of(failure.kind), failure.detail);
    try {
        print_explanation(request, failure);
    } catch (const std::bad_alloc&) {       // the headline says enough then
    }
    std::fflush(stderr);
    return int(failure.kind);
}

} // namespace vx
