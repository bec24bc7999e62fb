#pragma once

#include <cstddef>
#include <exception>
#include <new>
#include <string>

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

/// The only exception that the library throws itself. It never leaves an exported function.
class Failure : public std::exception {
public:
    Failure(ErrorClass kind, int detail, std::string message = {}) : kind(kind), detail(detail), message_(std::move(message)) {}

    const char* what() const noexcept override { return message_.c_str(); }

    ErrorClass kind;
    int detail;         // narrows the class down; printed by the error report
    std::size_t bytes = 0;  // that could not be had; 0: not known

private:
    std::string message_;
};

/// The parts of a handle that memory failures are reported for. Callers know the numbers.
enum class Area : int {
    control = 1, slots = 2, ordering = 4, adjacency = 6, symbolic = 7, structure = 8,
    buffer = 9, schedule = 10, factor = 11, work = 12, iteration = 13,
};

struct OutOfMemory : std::bad_alloc {
    explicit OutOfMemory(std::size_t bytes) : bytes(bytes) {}
    std::size_t bytes;
};

/// Runs work; returns 0 or what a failure tells callers, without_memory when that was lacking.
template <class Work> int error_word(ErrorClass without_memory, Work&& work) noexcept
{
    try {
        work();
        return 0;
    } catch (const Failure& failure) {
        return int(failure.kind);
    } catch (const std::bad_alloc&) {
        return int(without_memory);
    }
}

/// Runs work and names the area when its memory does not suffice.
template <class Work> decltype(auto) allocating(Area area, Work&& work)
{
    try {
        return work();
    } catch (const std::bad_alloc& lack) {
        Failure failure(ErrorClass::memory, -100 * int(area));
        if (const auto* known = dynamic_cast<const OutOfMemory*>(&lack)) failure.bytes = known->bytes;
        throw failure;
    }
}

} // namespace vx
