#pragma once

#include <algorithm>
#include <atomic>
#include <exception>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <new>

#include <omp.h>

#include "base/traps.h"

namespace vx {

/// The threads that the caller's OpenMP settings grant a parallel region here.
int allowed_threads();

/// The threads that a region may use: those planned by the analysis, as far as they are allowed.
inline int team_size(int planned) { return std::max(1, std::min(planned, allowed_threads())); }

/// To be called before tasks begin. OpenMP takes a little memory for each region and each task and ends the process when there is
/// none; this throws std::bad_alloc before it comes to that.
void keep_spare_memory();

/// Exceptions take memory when a thread meets its first one and the program has opened the library itself; without any the process ends. So who
/// may throw asks before. The thread that loads the library can.
bool can_throw();

/// Whether BLAS has memory for a thread. OpenBLAS takes 128 MB of addresses as soon as one thread more calls it at the same time, keeps them, and
/// asks for them for ever where the system refuses.
bool has_room_for_blas();

/// Throws std::bad_alloc where BLAS would never return.
inline void keep_room_for_blas()
{
    if (!has_room_for_blas()) throw std::bad_alloc();
}

/// To be held while BLAS works. Where it has memory for few threads and finds no more, others wait here. So who holds one waits for nobody; a second
/// one within the first costs nothing.
class BlasTurn {
public:
    BlasTurn();
    ~BlasTurn();
    BlasTurn(const BlasTurn&) = delete;
    BlasTurn& operator=(const BlasTurn&) = delete;
};

/// Threads of a region. OpenMP keeps them for the next one, but ends those that a smaller region has no use for, and starting threads
/// takes longer than many a region. So regions stay as large as they were, and only the first threads work.
struct Team {
    int working, size;
};

/// All that are wanted, or 1 where OpenMP would end the process: when the system refuses some, or there is no memory for a region.
Team granted_team(int wanted);

/// As many of these threads as so many milliseconds of work are worth, with what earlier calls would have had for more. Those that ran
/// before are awake at once, others have to be started, which takes a tenth of a millisecond each. Where other programs keep processors
/// busy, each region waits several milliseconds for its last thread: then short work stays with the calling thread.
/// worth_a_turn: a quarter of so many milliseconds is worth a team where others keep half of the processors busy, and several times as many
/// where they keep nearly all. Less in a region where threads take piece after piece.
int worthwhile_threads(int threads, double milliseconds, double worth_a_turn = 200);

/// After a fork() the new process waits forever for the threads that OpenMP kept and that did not come along, so its first thread, for
/// which this is true, gets no others. Threads that it starts itself do.
bool has_lost_threads();

/// Runs work() on a thread that stands in for the first one of a forked process, with its OpenMP settings. False: there was none to be
/// had. For that first thread only.
bool on_deputy(const std::function<void()>& work);

/// Threads that wait for tasks of this one, itself included.
inline thread_local int waiting_threads = 1;

/// In how many tasks to share work among threads that wait: so many or 1, when there is no memory for them.
int granted_tasks(int wanted);

// Parallel regions. A team of one is the calling thread alone, without a region: that would take memory. Regions within
// on_team_with_tasks() become tasks for the threads that wait there: they end when the work is done, other regions when the last thread
// has had its turn on a busy core.

/// Runs work(k, all) on every thread k of a team.
template <class Work> void on_numbered_team(int threads, Work&& work)
{
    if (waiting_threads > 1) {
        const int all = granted_tasks(threads);
        if (all == 1) return work(0, 1);
        #pragma omp taskloop grainsize(1) default(shared)
        for (int k = 0; k < all; ++k) {
            const NoTraps none;
            work(k, all);
        }
        return;
    }
    const Team team = granted_team(threads);
    if (team.working == 1) return work(0, 1);
    const CallersTraps callers;
    #pragma omp parallel num_threads(team.size)
    {
        const NoTraps none;
        const int k = omp_get_thread_num(), all = std::min(team.working, omp_get_num_threads());
        if (k < all) work(k, all);
    }
}

/// Runs work() on every thread of a team.
template <class Work> void on_team(int threads, Work&& work)
{
    on_numbered_team(threads, [&](int, int) { work(); });
}

/// Runs work() on one thread of a team whose others help with the tasks that it makes.
template <class Work> void on_team_with_tasks(int threads, Work&& work)
{
    if (waiting_threads > 1) return work();
    const int team = granted_team(threads).working;
    if (team == 1 && !omp_in_parallel()) return work();     // tasks would else go to the threads of the caller
    keep_spare_memory();
    const CallersTraps callers;
    #pragma omp parallel num_threads(team)
    #pragma omp master
    {
        const NoTraps none;
        waiting_threads = omp_get_num_threads();
        work();
        waiting_threads = 1;
    }
}

/// Runs work(k) for k = 0 .. count-1, a range for each thread.
template <class Index, class Work> void for_each_on_team(int threads, Index count, Work&& work)
{
    on_numbered_team(threads, [&](int own, int all) {
        const Index each = count / all, longer = count % all, first = own * each + std::min<Index>(own, longer);
        for (Index k = first; k < first + each + (Index(own) < longer); ++k) work(k);
    });
}

/// Runs work(k) where that takes unequal time: whoever is free takes the next one.
template <class Index, class Work> void for_each_in_turn(int threads, Index count, Work&& work)
{
    std::atomic<Index> next{0};
    on_team(threads, [&] {
        for (Index k; (k = next++) < count;) work(k);
    });
}

/// While this object lives, the current thread gets no more threads than this for regions and BLAS. The setting belongs to the thread;
/// the rest of the process does not notice.
class ThreadLimit {
public:
    explicit ThreadLimit(int most) : before_(omp_get_max_threads())
    {
        thread_local bool has_settings = false;             // OpenMP takes some memory when a thread gets the first one of its own
        if (!has_settings && omp_get_level() == 0) {
            keep_spare_memory();
            has_settings = true;
        }
        omp_set_num_threads(std::clamp(most, 1, before_));
    }
    ~ThreadLimit() { omp_set_num_threads(before_); }
    ThreadLimit(const ThreadLimit&) = delete;
    ThreadLimit& operator=(const ThreadLimit&) = delete;

private:
    int before_;
};

/// BLAS called by the current thread works on that thread alone. Outside a parallel region it would spread even tiny products over all
/// cores. Needed in every thread of a region too: a region of one thread does not count as parallel.
struct SerialBlas : ThreadLimit { SerialBlas() : ThreadLimit(1) {} };

/// One flag per item, each raised once. Waiting spins for a moment and then sleeps.
class Signals {
public:
    explicit Signals(std::size_t count) : flags_(new std::atomic<int>[count]())  {}

    bool raised(std::size_t item) const { return flags_[item].load(std::memory_order_acquire) != 0; }

    /// For items that nobody else waits for.
    void raise_quietly(std::size_t item) { flags_[item].store(1, std::memory_order_release); }

    void raise(std::size_t item)
    {
        // notify_all looks for sleepers first: it must not overtake the store, or the last one to fall asleep is missed.
        flags_[item].store(1, std::memory_order_seq_cst);
        flags_[item].notify_all();
    }

    void wait(std::size_t item) const
    {
        for (int spin = 0; spin < 2000; ++spin) {
            if (raised(item)) return;
            __builtin_ia32_pause();
        }
        flags_[item].wait(0, std::memory_order_acquire);
    }

private:
    std::unique_ptr<std::atomic<int>[]> flags_;
};

/// Carries a failure out of a parallel region, which no exception may leave. Of several failures the one with the lowest rank
/// survives, so that what the caller sees does not depend on timing. Nor do traps of the thread that takes a task reach it.
class FirstFailure {
public:
    bool happened() const { return happened_.load(std::memory_order_relaxed); }

    template <class Work> void run(long rank, Work&& work)
    {
        const NoTraps none;
        try {
            work();
        } catch (...) {
            const std::lock_guard lock(mutex_);
            if (rank < rank_) {
                rank_ = rank;
                error_ = std::current_exception();
            }
            happened_ = true;
        }
    }

    void rethrow() const
    {
        if (error_) std::rethrow_exception(error_);
    }

private:
    std::mutex mutex_;
    std::atomic<bool> happened_{false};
    long rank_ = std::numeric_limits<long>::max();
    std::exception_ptr error_;
};

/// Runs both, the second one beside the first where threads wait for tasks, else after it.
template <class First, class Second> void side_by_side(const First& first, const Second& second)
{
    if (granted_tasks(2) == 1) {
        first();
        return second();
    }
    FirstFailure failure;
    #pragma omp task default(shared)
    failure.run(1, second);
    failure.run(0, first);
    #pragma omp taskwait
    failure.rethrow();
}

} // namespace vx
