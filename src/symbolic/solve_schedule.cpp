#include "symbolic/solve_schedule.h"

#include <algorithm>
#include <numeric>

#include "sparse/group.h"
#include "symbolic/analysis.h"

namespace vx {

namespace {

// bench/solve -c 1 and -c 32 show what they are worth.
constexpr std::int64_t most_for_one_thread = 50000; // values of a factor that one thread solves with; 20000 and 120000 do as well
constexpr int subtree_share = 24;           // a group has at most this part of all values
constexpr int path_share = 512;             // a path is closed when it has this part of them

std::int64_t values(const Analysis& a, int s)
{
    return a.lower_start[s + 1] - a.lower_start[s] + a.upper_start[s + 1] - a.upper_start[s];
}

/// Finds the part of each supernode: groups of subtrees first, then paths, sorted by their last supernodes.
class Cutter {
public:
    /// most: values of a group.
    Cutter(const Analysis& a, std::int64_t most) : a_(a), part_of_(a.supernodes(), -1)
    {
        const int count = a.supernodes();
        std::vector<std::int64_t> total(count);
        for (int s = 0; s < count; ++s) {
            total[s] += values(a, s);
            if (a.parent[s] != -1) total[a.parent[s]] += total[s];
        }
        all_ = a.lower_values() + a.upper_values();
        group_subtrees(total, most);
        follow_paths();
    }

    void fill(SolveSchedule& w) const
    {
        w.groups = groups_;
        w.part_of = part_of_;
        w.first.assign(groups_ + paths_ + 1, 0);
        for (const int part : part_of_) ++w.first[part + 1];
        std::partial_sum(w.first.begin(), w.first.end(), w.first.begin());
        std::vector<int> next(w.first);
        w.order.resize(part_of_.size());
        for (int s = 0; s < int(part_of_.size()); ++s) w.order[next[part_of_[s]]++] = s;
    }

private:
    void group_subtrees(const std::vector<std::int64_t>& total, std::int64_t most)
    {
        std::int64_t held = 0;
        for (int s = 0; s < a_.supernodes(); ++s) {         // roots ascending; their supernodes follow below
            const int up = a_.parent[s];
            if (total[s] > most || (up != -1 && total[up] <= most)) continue;
            if (groups_ == 0 || held + total[s] > most) {
                ++groups_;
                held = 0;
            }
            held += total[s];
            part_of_[s] = groups_ - 1;
        }
        for (int s = a_.supernodes() - 1; s >= 0; --s)
            if (total[s] <= most && part_of_[s] == -1) part_of_[s] = part_of_[a_.parent[s]];
    }

    void follow_paths()
    {
        struct Path { std::int64_t values; int last; };
        std::vector<Path> paths;
        std::vector<int> offered(a_.supernodes(), -1);      // the path that may go on here
        for (int s = 0; s < a_.supernodes(); ++s) {
            if (part_of_[s] != -1) continue;
            int path = offered[s];
            if (path == -1 || paths[path].values + values(a_, s) > all_ / path_share) {
                path = int(paths.size());
                paths.push_back({0, s});
            }
            paths[path].values += values(a_, s);
            paths[path].last = s;
            part_of_[s] = groups_ + path;
            if (a_.parent[s] != -1) offered[a_.parent[s]] = path;
        }
        paths_ = int(paths.size());

        std::vector<int> sorted(paths_), rank(paths_);
        std::iota(sorted.begin(), sorted.end(), 0);
        std::sort(sorted.begin(), sorted.end(), [&](int x, int y) { return paths[x].last < paths[y].last; });
        for (int k = 0; k < paths_; ++k) rank[sorted[k]] = k;
        for (int& part : part_of_)
            if (part >= groups_) part = groups_ + rank[part - groups_];
    }

    const Analysis& a_;
    std::vector<int> part_of_;
    std::int64_t all_ = 0;
    int groups_ = 0, paths_ = 0;
};

/// The ancestors of a supernode that share its part come first among its rows.
void count_outside(const Analysis& a, SolveSchedule& w)
{
    w.outside.resize(a.supernodes());
    if (w.parts() == 1) return;
    std::vector<int> end(a.supernodes());               // of the columns of these ancestors
    for (int s = a.supernodes() - 1; s >= 0; --s) {
        const int up = a.parent[s];
        end[s] = up != -1 && w.part_of[up] == w.part_of[s] ? end[up] : a.first(s + 1);
        const auto rows = a.rows(s);
        w.outside[s] = int(rows.end() - std::lower_bound(rows.begin() + a.width(s), rows.end(), end[s]));
    }
}

/// Sorts links by the part that key tells; the order of equals stays.
template <class Key> void sort_by_part(int parts, std::vector<Link>& links, std::vector<int>& start, Key&& key)
{
    std::vector<Link> sorted(links.size());
    start = distribute(parts, links, sorted, key);
    links = std::move(sorted);
}

void find_links(const Analysis& a, SolveSchedule& w)
{
    const auto part_of_row = [&](int row) { return w.part_of[a.supernode_of[row]]; };
    w.reaches.assign(std::size_t(w.groups) * w.parts(), false);
    for (int part = 0; part < w.parts(); ++part)
        for (const int s : w.supernodes(part)) {
            if (part < w.groups && a.parent[s] != -1 && w.part_of[a.parent[s]] == part) continue;   // the root reaches as far
            const auto rows = a.rows(s);
            for (int k = a.height(s) - w.outside[s]; k < a.height(s);) {
                const int target = part_of_row(rows[k]), begin = k;
                while (k < a.height(s) && part_of_row(rows[k]) == target) ++k;
                if (part < w.groups) w.reaches[std::size_t(part) * w.parts() + target] = true;
                else w.below.push_back({s, begin, k - begin});
            }
        }
    const auto target = [&](const Link& link) { return part_of_row(a.rows(link.supernode)[link.first]); };
    w.above.assign(w.below.rbegin(), w.below.rend());
    std::stable_sort(w.above.begin(), w.above.end(), [&](const Link& x, const Link& y) { return target(x) > target(y); });
    sort_by_part(w.parts(), w.above, w.above_start, [&](const Link& link) { return w.part_of[link.supernode]; });
    sort_by_part(w.parts(), w.below, w.below_start, target);
}

/// The values of L that have to be worked on one after the other, however many threads there are: those inside the parts on the
/// way from a leaf to a root. What links them is work for many.
std::int64_t longest_way(const Analysis& a, const SolveSchedule& w)
{
    std::vector<std::int64_t> way(w.parts());
    for (int part = 0; part < w.parts(); ++part) {
        for (const int s : w.supernodes(part)) way[part] += std::int64_t(a.height(s) - w.outside[s]) * a.width(s);
        for (const int s : w.supernodes(part)) {
            const int up = a.parent[s] == -1 ? part : w.part_of[a.parent[s]];
            if (up != part) way[up] = std::max(way[up], way[part]);
        }
    }
    return *std::max_element(way.begin(), way.end());
}

SolveSchedule cut(const Analysis& a, std::int64_t most)
{
    SolveSchedule w;
    Cutter(a, most).fill(w);
    count_outside(a, w);
    return w;
}

bool may_be_cut(const Analysis& a) { return a.lower_values() + a.upper_values() >= most_for_one_thread && !a.has_gaps() && !a.has_parts(); }

SolveSchedule one_part(int supernodes) { return schedule_in_turn({0, supernodes}); }

SolveSchedule part_by_part(const Analysis& a)
{
    std::vector<int> first{0};
    for (std::size_t part = 1; part < a.part_start.size(); ++part) first.push_back(a.supernode_of[a.part_start[part] - 1] + 1);
    return schedule_in_turn(first);
}

} // namespace

SolveSchedule schedule_in_turn(const std::vector<int>& first)
{
    SolveSchedule w;
    w.first = first;
    w.groups = w.parts();
    w.order.resize(first.back());
    std::iota(w.order.begin(), w.order.end(), 0);
    w.outside.resize(first.back());
    return w;
}

void prepare_solves(Analysis& a)
{
    const std::int64_t products = a.lower_values() + (is_symmetric(a.plan.type) ? a.lower_values() : a.upper_values());
    if (may_be_cut(a) && products < worth_a_team) a.late_solves = std::make_unique<LateSchedule>();
    a.solves = a.late_solves ? one_part(a.supernodes()) : schedule_solves(a);
}

SolveSchedule schedule_solves(const Analysis& a)
{
    if (a.has_parts()) return part_by_part(a);
    if (!may_be_cut(a)) return one_part(a.supernodes());
    SolveSchedule w = cut(a, (a.lower_values() + a.upper_values()) / subtree_share);
    if (w.parts() > 1 && 2 * longest_way(a, w) > a.lower_values()) return one_part(a.supernodes());
    find_links(a, w);
    if (w.parts() > w.groups) {
        w.place.resize(a.n);
        for (int part = w.groups; part < w.parts(); ++part)
            for (const int s : w.supernodes(part))
                for (int j = a.first(s); j < a.first(s + 1); ++j) w.place[j] = w.places++;
    }
    return w;
}

std::size_t SolveSchedule::bytes() const
{
    const auto sum = [](const auto&... v) { return (0 + ... + (v.size() * sizeof(v[0]))); };
    return sum(first, order, part_of, outside, place, reaches, below_start, above_start, below, above);
}

} // namespace vx
