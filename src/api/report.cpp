/*
 * Turns a Failure into text for the caller and into the number that the caller gets back.
 * report_failure writes a headline on standard error, then what explain says of the kind of
 * failure and what reason_of adds about this one. Those two share is_about_pivots, so that a bad
 * pivot in a matrix of a positive type is not explained twice. With messages off nothing goes to
 * standard error.
 */
#include "api/report.h"

#include <algorithm>
#include <cstdio>
#include <string>

#include "base/vector.h"

namespace vx {

namespace {

// Names are padded to 24 characters, so that the bracket after them in the headline stays in one
// column.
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
    case Area::ordering: return "STRUC_S0";
    case Area::adjacency: return "STRUC_S1";
    case Area::symbolic: return "STRUC_S2";
    case Area::structure: return "STRUC_FI";
    case Area::factor: return "FACT_L&U";
    case Area::work: return "WORK_R0 ";
    }
    return "";
}

std::string explain_memory(const Request& r, const Failure& failure)
{
    const int peak = r.iparm(Parameter::peak_memory), kept = r.iparm(Parameter::kept_memory), factor = r.iparm(Parameter::factor_memory);
    const std::size_t lacking = failure.bytes / 1024 + 1;               // a factor takes more than one piece
    // When room for the factor was lacking, iparm's figure for the whole factor counts if it is
    // larger: 1000000 bytes make 977 kbyte, but a factor of 5000 kbyte makes it 5000. The inner
    // max keeps a negative figure from turning into a huge unsigned number.
    const std::size_t wanted = failure.detail == int(Area::factor) ? std::max<std::size_t>(lacking, std::max(factor, 0)) : lacking;
    std::string text = std::string("*** error vextral (memory allocation) ") + name_of(Area(failure.detail));
    if (failure.bytes > 0)
        text += ", size to allocate: " + std::to_string(failure.bytes) + " bytes\ntotal memory wanted here: " +
                std::to_string(wanted + kept) + " kbyte";
    return text + "\nsymbolic (max): " + std::to_string(peak) + " symbolic (permanent): " + std::to_string(kept) +
           " real(incl. 1 factor): " + std::to_string(factor) + "\n";
}

bool is_about_pivots(const Failure& failure) { return failure.kind == ErrorClass::numerical && failure.detail == ErrorNumber::pivot; }

/// What callers are told of a kind of failure, whatever the reason.
std::string explain(const Request& request, const Failure& failure)
{
    switch (failure.kind) {
    case ErrorClass::memory: return explain_memory(request, failure);
    case ErrorClass::ordering:
    case ErrorClass::overflow: return "*** error vextral: reordering, symb. factorization\n";
    case ErrorClass::matching:
        return "*** error vextral: preordering failed after 0 neqns out of " + std::to_string(request.n) +
               "\nstruct. sing. or input/parameter problem (matrixtype 11,13)\n";
    case ErrorClass::numerical:
        return is_about_pivots(failure) ? "[VEXTRAL] *** error vextral: " + unfit_pivot(request) + "\n" : "";
    default: return "";
    }
}

std::string reason_of(const Request& request, const Failure& failure)
{
    const std::string text = failure.what();
    if (failure.has_lines) return text + "\n";
    const bool said = is_about_pivots(failure) && is_positive(MatrixType(request.type));        // there one reason is like another
    // The scan of all values is paid for only after such a failure. The cast comes before the
    // product, which may pass the range of int.
    if (said && !is_finite(std::int64_t(request.matrix().rows.entries()) * parts(MatrixType(request.type)), request.a))
        return "[VEXTRAL] *** error vextral: a holds NaN or infinite values\n";
    return said || text.empty() ? "" : "[VEXTRAL] *** error vextral: " + text + "\n";
}

} // namespace

std::string unfit_pivot(const Request& request)
{
    return is_positive(MatrixType(request.type)) ? "zero or neg. pivot, A not spd" : "zero pivot";
}

std::string fault_of_right_sides(const Request& r)
{
    if (is_finite(r.values(), r.b)) return "";
    // A solve in place has overwritten b, so it is open whether the bad value came in or was
    // computed.
    return std::string(r.solution() == r.b ? "b or its solution" : "b") + " holds NaN or infinite values";
}

int report_failure(const Request& request, const Failure& failure)
{
    if (request.phase < 0 && request.phase != -22) {
        std::puts("*** error vextral: internal error ");
        std::fflush(stdout);
        return int(failure.kind);
    }
    // Silent callers get an input error of a phase from 0 up as the internal one; with messages
    // on, the true kind is returned.
    const bool hidden = failure.kind == ErrorClass::input && request.phase >= 0;
    if (request.messages == 0) return int(hidden ? ErrorClass::internal : failure.kind);

    std::fprintf(stderr, "[VEXTRAL] *** error VEXTRAL  (%s) error_num= %d\n", name_of(failure.kind), failure.detail);
    // Building the strings allocates, which can fail again after a memory failure. The headline is
    // out by then, and the error word is still returned.
    try {
        std::fputs((explain(request, failure) + reason_of(request, failure)).c_str(), stderr);
    } catch (const std::bad_alloc&) {       // the headline says enough then
    }
    std::fflush(stderr);
    return int(failure.kind);
}

} // namespace vx
