#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <vector>

#include "base/buffer.h"
#include "base/threads.h"
#include "solve/reflections/orthogonal_structure.h"

namespace vx {

/// Threads that go through a tree of fronts, where each has its own work. Those that have to wait help others with theirs.
class TreeTeam {
public:
    TreeTeam(const OrthogonalStructure& tree, int threads) : tree_(tree), threads_(threads), awaited_(tree.supernodes()) {}

    /// Calls visit(s, memory) for all fronts, children before their parents. BLAS works on one thread there.
    template <class Visit> void upwards(const Visit& visit)
    {
        if (threads_ == 1) return alone(visit, 0, tree_.supernodes(), 1);
        for (const int up : tree_.parent)
            if (up != -1) ++awaited_[up];
        go<false>(visit, [&](int s) { release(tree_.parent[s]); });
    }

    /// The same, parents before their children.
    template <class Visit> void downwards(const Visit& visit)
    {
        if (threads_ == 1) return alone(visit, tree_.supernodes() - 1, -1, -1);
        for (int s = 0; s < tree_.supernodes(); ++s) awaited_[s] = tree_.parent[s] != -1;
        go<true>(visit, [&](int s) {
            for (int c = tree_.first_child[s]; c != -1; c = tree_.next_child[c]) release(c);
        });
    }

    /// Called by a visit: runs work(k) for k = 0 .. count-1, in any order.
    void share(int count, const std::function<void(int)>& work)
    {
        if (threads_ == 1 || count == 1) {
            for (int k = 0; k < count; ++k) work(k);
            return;
        }
        Shared own(work, count);
        {
            const std::lock_guard lock(mutex_);
            own.next = shared_;
            shared_ = &own;
        }
        announce();
        while (help(&own)) {}
        wait_until([&] { return own.left == 0; });
        {
            const std::lock_guard lock(mutex_);
            Shared** link = &shared_;
            while (*link != &own) link = &(*link)->next;
            *link = own.next;
        }
        own.failure.rethrow();
    }

private:
    /// Work that anybody may take a piece of.
    struct Shared {
        Shared(const std::function<void(int)>& work, int count) : work(work), count(count), left(count) {}

        const std::function<void(int)>& work;
        const int count;
        int taken = 0;
        std::atomic<int> left;
        Shared* next = nullptr;
        FirstFailure failure;
    };

    template <class Visit> static void alone(const Visit& visit, int first, int end, int step)
    {
        const SerialBlas serial;
        Scratch memory;
        for (int s = first; s != end; s += step) visit(s, memory);
    }

    template <bool reversed, class Visit, class Release> void go(const Visit& visit, const Release& release_others)
    {
        const Schedule& schedule = tree_.schedule;
        const int items = schedule.items();
        std::atomic<int> next{0}, finished{0};
        FirstFailure failure;
        const auto take_items = [&] {
            const SerialBlas serial;
            Scratch memory;
            for (int k; (k = next++) < items;) {
                const auto fronts = schedule.supernodes(reversed ? items - 1 - k : k);
                for (std::size_t i = 0; i < fronts.size(); ++i) {
                    const int s = fronts[reversed ? fronts.size() - 1 - i : i];
                    if (awaited_[s] > 0) help_until([&] { return awaited_[s] == 0; });
                    if (!failure.happened()) failure.run(s, [&] { visit(s, memory); });
                    release_others(s);
                }
                ++finished;
                announce();
            }
            help_until([&] { return finished == items; });
        };
        on_team(threads_, [&] { failure.run(tree_.supernodes(), take_items); });
        failure.rethrow();
    }

    void release(int s)
    {
        if (s != -1) --awaited_[s];
    }

    void announce()
    {
        ++events_;
        events_.notify_all();
    }

    template <class Condition> void wait_until(const Condition& holds)
    {
        for (int seen = events_; !holds(); seen = events_) events_.wait(seen);
    }

    template <class Condition> void help_until(const Condition& holds)
    {
        for (int seen = events_; !holds(); seen = events_)
            if (!help(nullptr)) events_.wait(seen);
    }

    /// Takes a piece of this work, or of any. False: there is none.
    bool help(Shared* shared)
    {
        int piece = 0;
        {
            const std::lock_guard lock(mutex_);
            if (!shared)
                for (shared = shared_; shared && shared->taken == shared->count;) shared = shared->next;
            if (!shared || shared->taken == shared->count) return false;
            piece = shared->taken++;
        }
        shared->failure.run(piece, [&] { shared->work(piece); });
        if (--shared->left == 0) announce();            // whose owner may be gone by now
        return true;
    }

    const OrthogonalStructure& tree_;
    const int threads_;
    std::vector<std::atomic<int>> awaited_;             // fronts that have to be finished before this one
    std::atomic<int> events_{0};
    std::mutex mutex_;                                  // of shared work
    Shared* shared_ = nullptr;
};

} // namespace vx
