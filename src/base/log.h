#pragma once

#include <cstdarg>

#include "base/timer.h"

namespace vx::log {

// The log of the iterative solvers: one line a call, printf's way, at the end of ./vextral-ml.out in the directory where the process
// is then; to standard error when that can't be opened. Nothing is thrown.

#define VX_LIKE_PRINTF __attribute__((format(printf, 1, 2)))
void error(const char* format, ...) VX_LIKE_PRINTF;         // from level 1 on, like the next two
void warning(const char* format, ...) VX_LIKE_PRINTF;
void status(const char* format, ...) VX_LIKE_PRINTF;
inline void empty_line() { status("%s", ""); }
void iteration(const char* format, ...) VX_LIKE_PRINTF;     // from level 2 on
/// A debug message behind the name of its source file.
void debug_in(const char* file, const char* format, ...) __attribute__((format(printf, 2, 3)));
#undef VX_LIKE_PRINTF

/// The level from which on a message is written, and what stands around it.
struct Kind {
    int level;
    const char *before, *after;
};
inline constexpr Kind errors{1, "[VEXTRAL/ML]>> ERROR: ", "\n"}, warnings{1, "[VEXTRAL/ML]>> WARNING: ", "\n"},
    reports{1, "[VEXTRAL/ML]>> ", "\n"}, iterations{2, "[VEXTRAL/ML]>> ", "\n"}, bare{2, "", ""};
void write(const Kind& kind, const char* format, std::va_list arguments);

inline double percent(double part, double all) { return all > 0 ? 100 * part / all : 0; }

int level();                    // 1 at first; 0: silence
void set_level(int level);

/// An empty log file. When there can be none, a line on standard output says so.
void begin();

/// Tells those who look for faults what begins and, in the end, how long it took.
class Timed {
public:
    explicit Timed(const char* work, const char* beginning = nullptr, const char* file = __builtin_FILE()) : work_(work), file_(file)
    {
        debug_in(file, "%s ...", beginning ? beginning : work);
    }
    ~Timed() { debug_in(file_, "%s took %f secs.", work_, watch_.lap()); }
    Timed(const Timed&) = delete;
    Timed& operator=(const Timed&) = delete;

private:
    const char *work_, *file_;
    Stopwatch watch_;
};

/// While this object lives, another level counts for its thread: calls that go on side by side must not change each other's.
class Level {
public:
    explicit Level(int wanted);
    ~Level();
    Level(const Level&) = delete;
    Level& operator=(const Level&) = delete;

private:
    int before_;
};

} // namespace vx::log

/// A line for those who look for faults in the library.
#define LOG_DEBUG(...) vx::log::debug_in(__FILE__, __VA_ARGS__)
