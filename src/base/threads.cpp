#include "base/threads.h"

#include <pthread.h>
#include <unistd.h>

#include <cstdlib>
#include <new>
#include <vector>

namespace vx {

namespace {

/// Starts so many threads that live side by side for a moment. Returns how many the system granted.
int try_threads(int count)
{
    std::vector<pthread_t> threads(count);
    std::atomic<int> end{0};
    const auto wait = [](void* end) -> void* {
        static_cast<std::atomic<int>*>(end)->wait(0);
        return nullptr;
    };
    int started = 0;
    while (started < count && pthread_create(&threads[started], nullptr, wait, &end) == 0) ++started;
    end = 1;
    end.notify_all();
    for (int i = 0; i < started; ++i) pthread_join(threads[i], nullptr);
    return started;
}

} // namespace

int allowed_threads()
{
    if (omp_get_active_level() >= omp_get_max_active_levels()) return 1;
    return std::max(1, std::min(omp_get_max_threads(), omp_get_thread_limit()));
}

void keep_spare_memory()
{
    constexpr std::size_t plenty = 60000;       // small enough to stay with the heap when it is released
    void* const spare = std::malloc(plenty);
    if (!spare) throw std::bad_alloc();
    asm volatile("" : : "r"(spare) : "memory"); // or the compiler leaves it all out
    std::free(spare);
}

int ready(int threads, bool worth_it)
{
    /// OpenMP keeps the threads of the last region for the next one, but after a fork() the new process waits for them forever.
    struct Team { int threads = 1; pid_t process = getpid(); };
    thread_local Team last;
    keep_spare_memory();
    if (threads <= 1 || !worth_it) return 1;
    const pid_t process = getpid();
    if (last.threads > 1 && last.process != process) return 1;
    if (threads > last.threads && try_threads(threads - 1) < threads - 1) return 1;
    last = {threads, process};
    return threads;
}

} // namespace vx
