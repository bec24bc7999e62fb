#include "base/log.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <memory>

namespace vx::log {

namespace {

constexpr char path[] = "./vextral-ml.out", prefix[] = "[VEXTRAL/ML]>> ";

std::atomic<int> current_level{1};

struct Close { void operator()(std::FILE* file) const { std::fclose(file); } };

void write(int threshold, const char* kind, const char* format, std::va_list arguments)
{
    if (level() < threshold) return;
    const std::unique_ptr<std::FILE, Close> file(std::fopen(path, "a"));
    std::FILE* const to = file ? file.get() : stderr;
    flockfile(to);
    std::fprintf(to, "%s%s", prefix, kind);
    std::vfprintf(to, format, arguments);
    std::fputc('\n', to);
    funlockfile(to);
}

} // namespace

#define VX_MESSAGE(name, threshold, kind)                                                                                      \
    void name(const char* format, ...)                                                                                         \
    {                                                                                                                          \
        std::va_list arguments;                                                                                                \
        va_start(arguments, format);                                                                                           \
        write(threshold, kind, format, arguments);                                                                             \
        va_end(arguments);                                                                                                     \
    }
VX_MESSAGE(error, 1, "ERROR: ")
VX_MESSAGE(warning, 1, "WARNING: ")
VX_MESSAGE(status, 1, "")
VX_MESSAGE(iteration, 2, "")
#undef VX_MESSAGE

void debug_in(const char* file, const char* format, ...)
{
    if (level() < 2) return;
    const char* const name = std::strrchr(file, '/');
    char kind[200];
    std::snprintf(kind, sizeof kind, "\t%s: ", name ? name + 1 : file);
    std::va_list arguments;
    va_start(arguments, format);
    write(2, kind, format, arguments);
    va_end(arguments);
}

int level() { return current_level.load(std::memory_order_relaxed); }
void set_level(int level) { current_level.store(level, std::memory_order_relaxed); }

void begin()
{
    std::remove(path);
    if (std::FILE* file = std::fopen(path, "w")) std::fclose(file);
    else std::printf("Error while opening file %s", path);
}

} // namespace vx::log
