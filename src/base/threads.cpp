#include "base/threads.h"

#include <dirent.h>
#include <fcntl.h>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cctype>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <new>
#include <thread>

#include "base/tasks.h"

extern "C" {
// Of OpenBLAS; other libraries don't have them.
__attribute__((weak)) void* blas_memory_alloc(int);
__attribute__((weak)) void blas_memory_free(void*);
}

namespace vx {

HeldTraps& held_traps()
{
    constinit thread_local HeldTraps held;
    return held;
}

namespace {

const pid_t first_process = getpid();

/// OpenMP takes memory when a thread has its first setting of its own, and ends the process when there is none. The thread that loads the
/// library has one from now on, the same as before.
const bool has_settings = (omp_set_num_threads(omp_get_max_threads()), true);

/// Threads that OpenMP keeps for the regions of this one.
thread_local int kept_threads = 1;

/// What OpenMP gives its threads; 0: as the system does. Read when the library is loaded, as OpenMP does it.
const std::size_t stack_size = [] {
    for (const char* name : {"OMP_STACKSIZE", "GOMP_STACKSIZE"}) {
        const char* const text = std::getenv(name);
        char* unit = nullptr;
        const unsigned long long size = text ? std::strtoull(text, &unit, 10) : 0;
        if (size == 0) continue;
        while (std::isspace(static_cast<unsigned char>(*unit))) ++unit;
        switch (std::tolower(static_cast<unsigned char>(*unit))) {
        case 'b': return std::size_t(size);
        case 'm': return std::size_t(size << 20);
        case 'g': return std::size_t(size << 30);
        default: return std::size_t(size << 10);
        }
    }
    return std::size_t(0);
}();

/// Starts so many threads that live side by side for a moment. Returns how many the system granted.
int try_threads(int count)
{
    const std::unique_ptr<pthread_t[]> threads(new (std::nothrow) pthread_t[count]);
    if (!threads) return 0;
    std::atomic<int> end{0};
    const auto wait = [](void* end) -> void* {
        static_cast<std::atomic<int>*>(end)->wait(0);
        return nullptr;
    };
    pthread_attr_t like_openmp;
    pthread_attr_init(&like_openmp);
    if (stack_size > 0) pthread_attr_setstacksize(&like_openmp, stack_size);
    int started = 0;
    while (started < count && pthread_create(&threads[started], &like_openmp, wait, &end) == 0) ++started;
    pthread_attr_destroy(&like_openmp);
    end = 1;
    end.notify_all();
    for (int i = 0; i < started; ++i) pthread_join(threads[i], nullptr);
    return started;
}

/// A thread that takes one piece of work after the other. It lives as long as the process, so that OpenMP keeps its team.
class Deputy {
public:
    Deputy() { std::thread([this] { serve(); }).detach(); }

    void run(const std::function<void()>& work)
    {
        work_ = &work;
        work_.notify_all();
        work_.wait(&work);
    }

private:
    [[noreturn]] void serve()
    {
        for (;;) {
            work_.wait(nullptr);
            (*work_.load())();
            work_ = nullptr;
            work_.notify_all();
        }
    }

    std::atomic<const std::function<void()>*> work_{nullptr};
};

/// A file of the system as text, as much as fits.
template <std::size_t size> bool read_text(const char* name, char (&text)[size])
{
    const int file = open(name, O_RDONLY | O_CLOEXEC);
    if (file < 0) return false;
    const ssize_t length = read(file, text, size - 1);
    close(file);
    text[std::max<ssize_t>(length, 0)] = 0;
    return length > 0;
}

/// Threads of this process that run, or wait for the next region with open eyes; all: of the whole system. Where there are very many to look at,
/// all count as its own.
int own_threads(int all)
{
    constexpr int most_threads = 64;            // a hundredth of a millisecond for each
    int seen = 0;
    const std::unique_ptr<DIR, int (*)(DIR*)> threads(opendir("/proc/self/task"), closedir);
    int running = 0;
    while (const dirent* const thread = threads ? readdir(threads.get()) : nullptr) {
        char name[300], text[200];
        std::snprintf(name, sizeof name, "/proc/self/task/%s/stat", thread->d_name);
        if (!std::isdigit(static_cast<unsigned char>(*thread->d_name)) || !read_text(name, text)) continue;
        const char* const state = std::strrchr(text, ')');          // the name of the program ends there
        running += state && std::strncmp(state, ") R", 3) == 0;
        if (++seen == most_threads) return all;
    }
    return std::max(running, 1);
}

/// Threads of other programs that want to run at this moment, as far as the system tells.
int other_threads()
{
    char text[100];
    int running = 0;                            // three averages come before it
    if (!read_text("/proc/loadavg", text) || std::sscanf(text, "%*s %*s %*s %d/", &running) != 1 || running <= 1) return 0;
    return std::max(0, running - own_threads(running));
}

/// Processors that others leave to this thread and its team. Known for a while: to ask takes up to a tenth of a millisecond.
int idle_processors()
{
    using Clock = std::chrono::steady_clock;
    thread_local Clock::time_point until;
    thread_local int idle = 1;
    const Clock::time_point now = Clock::now();
    if (now < until) return idle;
    until = now + std::chrono::milliseconds(20);
    const int all = omp_get_num_procs();
    const bool alone = all < sysconf(_SC_NPROCESSORS_ONLN);     // on processors of its own: nobody knows where the others run
    return idle = alone ? all : std::max(1, all - other_threads());
}

bool has_spare_memory()
{
    constexpr std::size_t spare_bytes = 60000;  // small enough to stay with the heap when it is released
    void* const spare = std::malloc(spare_bytes);
    asm volatile("" : : "r"(spare) : "memory"); // or the compiler leaves it all out
    std::free(spare);
    return spare != nullptr;
}

} // namespace

int allowed_threads()
{
    if (waiting_threads > 1) return waiting_threads;
    if (omp_get_active_level() >= omp_get_max_active_levels()) return 1;
    return std::max(1, std::min(omp_get_max_threads(), omp_get_thread_limit()));
}

void keep_spare_memory()
{
    if (!has_spare_memory()) throw std::bad_alloc();
}

bool can_throw()
{
    thread_local bool met_one = false;
    if (!met_one && has_spare_memory()) met_one = std::uncaught_exceptions() >= 0;
    return met_one;
}

namespace {

const bool loading_thread_can = can_throw();

std::atomic<int> blas_callers{0};               // at this moment
std::atomic<int> blas_rooms{0};                 // for so many it has memory
std::mutex next_for_blas;
thread_local int own_turns = 0;                 // one within the other

/// What threads held that did not come along is lost to a forked process.
const bool follows_forks = pthread_atfork(nullptr, nullptr, [] {
    new (&next_for_blas) std::mutex;
    if (blas_callers > 0) blas_callers = blas_rooms = 0;
}) == 0;

/// Makes BLAS take memory for one thread more, but leaves as much to others as it has then. OpenBLAS may end the process when it has to find some for
/// more than fifty threads at once.
void add_room_for_blas()
{
    constexpr std::size_t size = std::size_t(129) << 20;
    constexpr int most = 32;
    static void* rooms[most];                   // all that it has
    const int found = blas_rooms;
    if (found >= most) return;
    if (!blas_memory_alloc) {
        blas_rooms = std::numeric_limits<int>::max();
        return;
    }
    // Whoever comes to BLAS meanwhile may need another room for each that is held here.
    const std::size_t needed = (found + 1) * size;
    void* const probe = mmap(nullptr, needed, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (probe == MAP_FAILED) return;
    munmap(probe, needed);
    void* held[most];                           // or it would hand out the same again
    int taken = 0;
    do rooms[found] = held[taken++] = blas_memory_alloc(0);
    while (std::find(rooms, rooms + found, rooms[found]) != rooms + found);
    while (taken > 0) blas_memory_free(held[--taken]);
    blas_rooms = found + 1 < most ? found + 1 : std::max(most, omp_get_num_procs());
}

void leave_blas()
{
    if (--blas_callers >= blas_rooms) blas_callers.notify_one();
}

} // namespace

BlasTurn::BlasTurn()
{
    if (++own_turns > 1 || ++blas_callers <= blas_rooms) return;
    leave_blas();
    const std::lock_guard lock(next_for_blas);
    if (++blas_callers > blas_rooms) add_room_for_blas();
    for (int callers; (callers = blas_callers) > std::max(1, +blas_rooms);) blas_callers.wait(callers);
}

BlasTurn::~BlasTurn()
{
    if (--own_turns == 0) leave_blas();
}

bool has_room_for_blas()
{
    if (blas_rooms == 0) BlasTurn();
    return blas_rooms > 0;
}

bool has_lost_threads()
{
    const pid_t process = getpid();
    return process != first_process && gettid() == process;
}

bool on_deputy(const std::function<void()>& work)
{
    static pid_t process;
    static Deputy* deputy;                      // never released: its thread uses it until the end
    const int threads = omp_get_max_threads();
    try {
        keep_spare_memory();
        if (process != getpid()) deputy = new Deputy;
        process = getpid();
    } catch (const std::exception&) {
        return false;
    }
    bool ready = false;
    deputy->run([&] {
        ready = has_spare_memory();             // each thread has its own; OpenMP takes some for the setting
        if (!ready) return;
        omp_set_num_threads(threads);
        work();
    });
    return ready;
}

Team granted_team(int wanted)
{
    int& kept = kept_threads;
    if (wanted <= 1 || has_lost_threads() || !has_spare_memory()) return {1, 1};
    if (wanted > kept && try_threads(wanted - 1) < wanted - 1) return {1, 1};
    const int allowed = omp_get_max_threads();
    kept = std::max(wanted, allowed == 1 ? kept : std::min(kept, allowed));     // 1: that is what SerialBlas sets
    return {wanted, kept};
}

int granted_tasks(int wanted)
{
    const int tasks = std::min(wanted, waiting_threads);
    return tasks > 1 && has_spare_memory() && has_memory_for_tasks() ? tasks : 1;
}

int worthwhile_threads(int threads, double milliseconds, double worth_a_turn)
{
    constexpr double worth_a_start = 1;         // milliseconds on idle processors; see bench/solve without -r
    thread_local double seen = 0;               // so that many small calls are worth as much as a large one
    if (threads > kept_threads) {
        seen += milliseconds;
        const double worth = milliseconds < worth_a_start ? 4 * worth_a_start : worth_a_start;     // short work may be the last of it
        threads = std::min(threads, std::max(kept_threads, int(std::min(seen / worth, 1e6))));
    }
    if (threads == 1) return 1;
    const int idle = idle_processors(), team = std::max(threads, kept_threads);
    const double busy = std::max(0, team - idle) / double(team);                // of the processors that the team needs
    const double gain = std::min(1.0, 2 * (1 - busy));          // where nearly all are busy, few threads of a team run at a time
    if (gain * milliseconds >= worth_a_turn * busy * busy) return threads;
    return kept_threads > 1 ? 1 : std::min(idle, threads);      // a region waits for all that are kept
}

} // namespace vx
