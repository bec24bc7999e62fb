#pragma once

#include <cstddef>
#include <exception>
#include <new>
#include <string>

#include "base/traps.h"

namespace vx {

/// What a call returns in its error word.
enum class ErrorClass : int {
    none = 0,
    preconditioner = 3, // the iterative mode could make none
    input = -1,         // arguments contradict each other, the handle or the documentation
    memory = -2,
    ordering = -3,      // reordering or symbolic factorization
    numerical = -4,     // factorization, solve or refinement
    matching = -6,
    internal = -7,
    overflow = -8,      // the factor is larger than its positions can tell
    inversion = 5014,   // no memory or no file for the entries of the inverse
};

/// Numbers that narrow a class down. Callers find them in the headline of an error report. Those of wrong arguments stand beside their
/// texts in api/input_check.cpp; METIS and the system add numbers of their own.
struct ErrorNumber {
    enum : int {
        pattern = 21, no_factor = 22, released_number = 100,
        pivot = -1, iteration = -3, refinement = -112, solve_step = 26, right_sides = 27,
        short_supernode = -180, too_many_edges = -182,
    };
};

/// The parts of a handle that memory failures are reported for.
enum class Area : int {
    control = -100, ordering = -400, adjacency = -600, symbolic = -700, structure = -800, factor = -1100, work = -1200,
};

/// Lines of the error report as callers see them.
struct Lines { std::string text; };

/// The only exception that the library throws itself. It never leaves an exported function.
class Failure : public std::exception {
public:
    /// reason: in plain words; the error report makes a line of it.
    Failure(ErrorClass kind, int detail, std::string reason = {}) : kind(kind), detail(detail), message_(std::move(reason)) {}
    Failure(ErrorClass kind, int detail, Lines lines) : Failure(kind, detail, std::move(lines.text)) { has_lines = true; }
    /// bytes: that could not be had; 0: not known.
    explicit Failure(Area area, std::size_t bytes = 0) : kind(ErrorClass::memory), detail(int(area)), bytes(bytes) {}

    const char* what() const noexcept override { return message_.c_str(); }

    ErrorClass kind;
    int detail;                 // an ErrorNumber, or the Area of a failure for lack of memory
    std::size_t bytes = 0;
    bool has_lines = false;     // what() is no reason but Lines

private:
    std::string message_;
};

inline void refuse_if(bool wrong, const char* why)
{
    if (wrong) throw Failure(ErrorClass::input, 0, why);
}
inline void require(bool condition, const char* otherwise) { refuse_if(!condition, otherwise); }

struct OutOfMemory : std::bad_alloc {
    explicit OutOfMemory(std::size_t bytes) : bytes(bytes) {}
    std::size_t bytes;
};

/// Runs work; returns 0 or what a failure tells callers, without_memory when that was lacking.
template <class Work> int error_word(ErrorClass without_memory, Work&& work) noexcept
{
    const NoTraps none;
    try {
        work();
        return 0;
    } catch (const Failure& failure) {
        return int(failure.kind);
    } catch (const std::bad_alloc&) {
        return int(without_memory);
    } catch (...) {
        return int(ErrorClass::internal);
    }
}

/// Runs work and names the area when its memory does not suffice.
template <class Work> decltype(auto) allocating(Area area, Work&& work)
{
    try {
        return work();
    } catch (const std::bad_alloc& lack) {
        const auto* known = dynamic_cast<const OutOfMemory*>(&lack);
        throw Failure(area, known ? known->bytes : 0);
    }
}

} // namespace vx
