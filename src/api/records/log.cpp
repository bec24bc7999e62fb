// The clock, checked memory and the log, for the programs and callbacks of others.

#include "base/log.h"

#include <cstdarg>

#include "api/export.h"
#include "api/records/records.h"

using namespace vx;

namespace {

/// At least one byte, so that an answer of NULL always means a lack of memory.
std::size_t bytes(uint64_t count, uint64_t size)
{
    std::size_t product;
    // A product beyond 64 bits, such as 2^33 times 2^31, would wrap to 0 and yield a tiny block.
    // SIZE_MAX can't be allocated, so the request ends as a lack of memory instead.
    return __builtin_mul_overflow(count, size, &product) ? SIZE_MAX : std::max<std::size_t>(product, 1);
}

void* checked(void* block, const char* message)
{
    if (!block) end_without_memory(message);
    return block;
}

} // namespace

extern "C" {

EXPORT int start_timing(timeval* start) { return gettimeofday(start, nullptr); }

EXPORT double get_time_span(timeval* start)
{
    timeval now;
    gettimeofday(&now, nullptr);
    // The difference of the microseconds may be negative and corrects the seconds: from 1.9 to 3.1
    // it is 2000000 - 800000 = 1200000, thus 1.2 seconds.
    return (double(now.tv_sec - start->tv_sec) * 1e6 + double(now.tv_usec - start->tv_usec)) / 1e6;
}

EXPORT void print_trace() { print_stack(); }

EXPORT void* _zema_malloc(uint64_t count, uint64_t size)
{
    return checked(std::malloc(bytes(count, size)), "ERROR during memory allocation!");
}

EXPORT void* _zema_calloc(uint64_t count, uint64_t size)
{
    // The product is already checked, so it goes in as the count with a size of 1; all of it is
    // cleared.
    return checked(std::calloc(bytes(count, size), 1), "ERROR during cleared memory allocation!");
}

EXPORT void* _zema_realloc(void* block, uint64_t count, uint64_t size)
{
    // A null block makes this a plain allocation. A count of 0 shrinks the block to one byte and
    // doesn't free it.
    return checked(std::realloc(block, bytes(count, size)), "ERROR during memory RE-allocation!");
}

EXPORT void zema_debug_set_level(int level) { log::set_level(level); }
EXPORT int zema_debug_get_level() { return log::level(); }

// A variadic function can't hand its "..." on, so each name gets a body that passes a va_list to
// log::write().
#define MESSAGE(name, kind)                                                                                                    \
    EXPORT void name(const char* format, ...)                                                                                  \
    {                                                                                                                          \
        std::va_list arguments;                                                                                                \
        va_start(arguments, format);                                                                                           \
        log::write(kind, format, arguments);                                                                                   \
        va_end(arguments);                                                                                                     \
    }
MESSAGE(_zema_print_error_msg, log::errors)
MESSAGE(_zema_print_warn_msg, log::warnings)
MESSAGE(_zema_print_stat_msg, log::reports)
MESSAGE(_zema_print_iter_msg, log::iterations)
MESSAGE(_zema_print_debug_msg, log::bare)
#undef MESSAGE

EXPORT void zema_log_init() { log::begin(); }

EXPORT void zema_not_implemented()
{
    log::error("Function not implemented.");
    // Ends the whole program with status 7, so a caller never gets control back.
    std::exit(7);
}

} // extern "C"
