#include "symbolic/schedule.h"

#include <algorithm>
#include <numeric>

namespace vx {

namespace {

/// Subtrees with little work each, so many that no bundle has more than `most`, the largest bundle first. Marks what is in them.
struct Bundles {
    Bundles(const std::vector<int>& parent, const std::vector<double>& total, double most) : of(parent.size(), none)
    {
        for (int s = int(parent.size()) - 1; s >= 0; --s) {
            if (parent[s] != -1 && of[parent[s]] != none) {
                of[s] = of[parent[s]];
            } else if (total[s] <= most) {
                if (all.empty() || all.back().work + total[s] > most) all.push_back({0, int(all.size()), 0});
                all.back().work += total[s];
                of[s] = all.back().number;
            }
            if (of[s] != none) ++all[of[s]].size;
        }
        std::sort(all.begin(), all.end(), [](const Bundle& x, const Bundle& y) { return x.work != y.work ? x.work > y.work : x.number > y.number; });
    }

    static constexpr int none = -1;

    struct Bundle { double work; int number, size; };
    std::vector<Bundle> all;
    std::vector<int> of;                                // by supernode
};

/// What stands above the subtrees, in chains.
struct Chains {
    Chains(const std::vector<int>& parent, const std::vector<double>& work, const std::vector<int>& bundle_of, double most)
        : next(parent.size(), -1)
    {
        const int count = int(parent.size());
        std::vector<int> depth(count), children(count), only_child(count), start(count);
        std::vector<double> together(work);             // of a chain, at its end
        for (int s = count - 1; s >= 0; --s)
            if (parent[s] != -1) depth[s] = depth[parent[s]] + 1;
        for (int s = 0; s < count; ++s) {
            if (bundle_of[s] != Bundles::none) continue;
            const int child = only_child[s];
            if (children[s] == 1 && together[child] + work[s] <= most) {
                next[child] = s;
                together[s] += together[child];
            } else {
                first.push_back(s);
            }
            if (parent[s] == -1) continue;
            ++children[parent[s]];
            only_child[parent[s]] = s;
        }
        // Deepest first: all branches get on at the same time, and nobody waits long for the one before.
        std::stable_sort(first.begin(), first.end(), [&](int s, int t) { return depth[s] > depth[t]; });
    }

    std::vector<int> first, next;
};

} // namespace

Schedule cut(const std::vector<int>& parent, const std::vector<double>& work, double share, double chain)
{
    const int count = int(parent.size());
    std::vector<double> total(work);                    // of the subtree
    double whole = 0;
    for (int s = 0; s < count; ++s) (parent[s] == -1 ? whole : total[parent[s]]) += total[s];
    const Bundles bundles(parent, total, share * whole);

    Schedule schedule;
    schedule.subtrees = int(bundles.all.size());
    schedule.first.assign(1, 0);
    schedule.order.resize(count);
    std::vector<int> next(bundles.all.size());          // where the next supernode of a bundle goes
    for (const Bundles::Bundle& b : bundles.all) {
        next[b.number] = schedule.first.back();
        schedule.first.push_back(schedule.first.back() + b.size);
    }
    for (int s = 0; s < count; ++s)
        if (bundles.of[s] != Bundles::none) schedule.order[next[bundles.of[s]]++] = s;

    int place = schedule.first.back();
    const Chains chains(parent, work, bundles.of, chain);
    for (int s : chains.first) {
        for (; s != -1; s = chains.next[s]) schedule.order[place++] = s;
        schedule.first.push_back(place);
    }
    return schedule;
}

Schedule part_by_part(const Schedule& schedule, const std::vector<double>& work, int parts)
{
    const int subtrees = schedule.subtrees;
    std::vector<int> items(subtrees), part(subtrees);
    std::iota(items.begin(), items.end(), 0);
    std::ranges::sort(items, {}, [&](int i) { return schedule.supernodes(i).front(); });            // neighbours in the tree stay together
    const auto work_of = [&](int i) {
        const auto supernodes = schedule.supernodes(i);
        return std::accumulate(supernodes.begin(), supernodes.end(), 0.0, [&](double sum, int s) { return sum + work[s]; });
    };
    double all = 0, before = 0;
    for (const int i : items) all += work_of(i);
    for (const int i : items) {
        const double own = work_of(i);
        part[i] = std::min(int((before + own / 2) / all * parts), parts - 1);
        before += own;
    }

    std::ranges::sort(items);                               // the largest ones of each part first, as before
    std::ranges::stable_sort(items, {}, [&](int i) { return part[i]; });
    Schedule sorted{schedule};
    for (int k = 0; k < subtrees; ++k) {
        const auto supernodes = schedule.supernodes(items[k]);
        sorted.first[k + 1] = sorted.first[k] + int(supernodes.size());
        std::ranges::copy(supernodes, sorted.order.begin() + sorted.first[k]);
    }
    return sorted;
}

} // namespace vx
