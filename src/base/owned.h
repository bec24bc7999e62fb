#pragma once

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <new>

/// Ends the process, in every kind of build, when a caller breaks a condition that is part of a function's contract.
#define DEMAND(condition, text) ((condition) ? void() : vx::fail_assertion(text, __func__, __FILE__, __LINE__))
/// DEMAND for conditions that are named as they stand here.
#define REQUIRE(condition) DEMAND(condition, #condition)

namespace vx {

[[noreturn]] inline void fail_assertion(const char* condition, const char* function, const char* file, int line)
{
    std::fprintf(stderr, "%s:%d: %s: Assertion `%s' failed.\n", file, line, function, condition);
    std::abort();
}

struct Free {
    void operator()(void* p) const { std::free(p); }
};

/// Makes the first touch of large memory faster.
void prefer_huge_pages(void* memory, std::size_t bytes);

/// Memory that callers release with free() once it was handed out.
template <class T> using Owned = std::unique_ptr<T, Free>;

/// Zeros; throws std::bad_alloc.
template <class T> Owned<T> allocated(std::size_t count = 1)
{
    void* memory = std::calloc(std::max<std::size_t>(count, 1), sizeof(T));
    if (!memory) throw std::bad_alloc();
    prefer_huge_pages(memory, count * sizeof(T));
    return Owned<T>(static_cast<T*>(memory));
}

template <class T> Owned<T> copied(const T* from, std::size_t count)
{
    Owned<T> result = allocated<T>(count);
    std::copy_n(from, count, result.get());
    return result;
}

} // namespace vx
