// own_heap: a program with a malloc() of its own, threads of which make their first factors in files at the same time. That of the C library
// isn't ready for use then.

#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <thread>

#include "support/solver.h"

namespace {

/// Nothing is ever released. The size stands before each block.
void* take(std::size_t alignment, std::size_t bytes)
{
    constexpr std::size_t room = std::size_t(4) << 30;
    // Set up by the first call, whichever thread makes it. The pages take memory when they are
    // first touched, so reserving 4 GiB costs little.
    static char* const all = static_cast<char*>(mmap(nullptr, room, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0));
    static std::atomic<std::size_t> used{0};
    // The atomic addition gives every call a range of its own without a lock. Two units are added:
    // one for the way up to the next multiple, one as a tail that the size of the next block may
    // reach into. After 15 bytes at offset 16, 47 are used; the next block starts at 48 and its
    // size stands at 40.
    const std::size_t unit = alignment < 16 ? 16 : alignment, first = used.fetch_add(bytes + 2 * unit);
    const auto block = reinterpret_cast<std::size_t*>((reinterpret_cast<std::uintptr_t>(all + first) / unit + 1) * unit);
    if (first + bytes + 2 * unit > room) return nullptr;
    block[-1] = bytes;
    return block;
}

void factorize_in_files(std::atomic<int>& waiting)
{
    vx::test::Problem p = vx::test::grid(-2, 200, 1, 1, 4);
    vx::test::Solver s(-2);
    s.iparm(50) = 1;
    if (s.call(11, p) != 0) _exit(2);
    // Counts itself off and spins until all three threads have done so, so that they start the
    // factorization together.
    for (--waiting; waiting > 0;) {}
    if (s.call(22, p) != 0) _exit(3);
}

} // namespace

extern "C" {
void* malloc(std::size_t bytes) { return take(16, bytes); }
void free(void*) {}
// Needs no clearing: anonymous pages start as zeros and no block is handed out twice.
void* calloc(std::size_t count, std::size_t bytes) { return take(16, count * bytes); }
void* aligned_alloc(std::size_t alignment, std::size_t bytes) { return take(alignment, bytes); }
void* memalign(std::size_t alignment, std::size_t bytes) { return take(alignment, bytes); }
int posix_memalign(void** block, std::size_t alignment, std::size_t bytes) { return (*block = take(alignment, bytes)) ? 0 : ENOMEM; }
void* realloc(void* before, std::size_t bytes)
{
    void* const block = take(16, bytes);
    // The size before the old block tells how much there is to copy: 24 bytes when 24 grow to 100.
    if (before && block) std::memcpy(block, before, std::min(bytes, static_cast<std::size_t*>(before)[-1]));
    return block;
}
}

int main()
{
    int lost = 0;
    for (int k = 0; k < 80; ++k) {
        // The parent never calls the solver, so in each of the 80 children the factors are the
        // first ones. alarm() ends a child that hangs, which then counts as lost.
        const pid_t child = fork();
        if (child == 0) {
            alarm(60);
            std::atomic<int> waiting{3};
            std::thread threads[3];
            for (std::thread& thread : threads) thread = std::thread([&] { factorize_in_files(waiting); });
            for (std::thread& thread : threads) thread.join();
            _exit(0);
        }
        // Stays -1 if fork() failed and there is no child to wait for, so that round counts as
        // lost as well.
        int status = -1;
        waitpid(child, &status, 0);
        lost += status != 0;
    }
    return lost;
}
