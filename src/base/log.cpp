#include "base/log.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <memory>
#include <utility>

namespace vx::log {

namespace {

constexpr char path[] = "./vextral-ml.out";

std::atomic<int> current_level{1};
constexpr int none = -1;
thread_local int own_level = none;      // of this thread, which counts instead

struct Close { void operator()(std::FILE* file) const { std::fclose(file); } };

} // namespace

void write(const Kind& kind, const char* format, std::va_list arguments)
{
    if (level() < kind.level) return;
    const std::unique_ptr<std::FILE, Close> file(std::fopen(path, "a"));
    std::FILE* const to = file ? file.get() : stderr;
    flockfile(to);
    std::fputs(kind.before, to);
    std::vfprintf(to, format, arguments);
    std::fputs(kind.after, to);
    funlockfile(to);
}

#define VX_MESSAGE(name, kind)                                                                                                 \
    void name(const char* format, ...)                                                                                         \
    {                                                                                                                          \
        std::va_list arguments;                                                                                                \
        va_start(arguments, format);                                                                                           \
        write(kind, format, arguments);                                                                                        \
        va_end(arguments);                                                                                                     \
    }
VX_MESSAGE(error, errors)
VX_MESSAGE(warning, warnings)
VX_MESSAGE(status, reports)
VX_MESSAGE(iteration, iterations)
#undef VX_MESSAGE

void debug_in(const char* file, const char* format, ...)
{
    if (level() < 2) return;
    const char* const name = std::strrchr(file, '/');
    char before[200];
    std::snprintf(before, sizeof before, "%s\t%s: ", reports.before, name ? name + 1 : file);
    std::va_list arguments;
    va_start(arguments, format);
    write({2, before, "\n"}, format, arguments);
    va_end(arguments);
}

int level() { return own_level != none ? own_level : current_level.load(std::memory_order_relaxed); }
void set_level(int level) { current_level.store(level, std::memory_order_relaxed); }

Level::Level(int wanted) : before_(std::exchange(own_level, wanted)) {}
Level::~Level() { own_level = before_; }

void begin()
{
    std::remove(path);
    if (std::FILE* file = std::fopen(path, "w")) std::fclose(file);
    else std::printf("Error while opening file %s", path);
}

} // namespace vx::log
