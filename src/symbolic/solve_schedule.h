#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

namespace vx {

struct Analysis;

/// Rows of one supernode that lie in another part of the tree.
struct Link {
    int supernode;
    int first, count;       // positions in its rows()
};

/// The supernode tree cut into parts that threads take in turn when they solve with the factor.
///
/// The first parts are groups of whole subtrees; each part above them is a path of the tree. A part comes after all parts that
/// lie below it. The cut depends on the structure alone.
struct SolveSchedule {
    std::vector<int> first;             // parts()+1, into order
    std::vector<int> order;             // supernodes, ascending inside a part
    std::vector<int> part_of;           // by supernode; empty where no part has links
    std::vector<int> outside;           // by supernode: how many of its last rows lie in other parts
    int groups = 0;                     // parts that are subtrees

    // What subtrees add to the rows above them is summed up apart. These rows are numbered through.
    std::vector<int> place;             // by column above the subtrees
    int places = 0;
    std::vector<char> reaches;          // groups × parts

    std::vector<int> below_start, above_start;      // parts()+1
    std::vector<Link> below;            // of each path, where lower paths reach into it: ascending
    std::vector<Link> above;            // the same links by the path that they start from, the highest part first

    int parts() const { return int(first.size()) - 1; }
    std::span<const int> supernodes(int part) const { return slice(first, order, part); }
    std::span<const Link> links_below(int part) const { return slice(below_start, below, part); }
    std::span<const Link> links_above(int part) const { return slice(above_start, above, part); }
    bool reach(int group, int part) const { return reaches[std::size_t(group) * parts() + part]; }
    std::size_t bytes() const;

private:
    template <class T> static std::span<const T> slice(const std::vector<int>& start, const std::vector<T>& all, int part)
    {
        return {all.data() + start[part], all.data() + start[part + 1]};
    }
};

/// Products of a solve that make a second thread worth waking. With 250000 solves of ibmpg1 take 0.8 of the time, but those of
/// pegase13659_flow 1.5 times as long; with 500000 those of bcsstk13 and qship12l take a fifth longer; with 1500000 those of boyd1 take twice
/// as long (bench/solve -r 100).
constexpr std::int64_t worth_a_team = 700000;

/// Products for each thread of such a team.
constexpr std::int64_t worth_a_thread = 250000;

SolveSchedule schedule_solves(const Analysis& analysis);

/// That of a small factor, which only solves for many columns are worth. Most programs have none, so the first one makes it.
class LateSchedule {
public:
    const SolveSchedule& of(const Analysis& analysis)
    {
        const std::lock_guard lock(mutex_);         // std::call_once would end the process when there is no memory
        if (!schedule_) schedule_ = schedule_solves(analysis);
        return *schedule_;
    }

private:
    std::mutex mutex_;
    std::optional<SolveSchedule> schedule_;
};

/// Runs of supernodes for one thread that goes through them in order: nothing is summed up apart. first: of each run, and the end.
SolveSchedule schedule_in_turn(const std::vector<int>& first);

/// Finds `solves` of an analysis. Those that are too small for a team need no parts with sums apart; `late_solves` is there for others.
void prepare_solves(Analysis& analysis);

} // namespace vx
