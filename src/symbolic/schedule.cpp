#include "symbolic/schedule.h"

#include <algorithm>
#include <numeric>

#include "sparse/group.h"
#include "symbolic/structure.h"

namespace vx {

namespace {

/// Calls visit(target, source) for each update that the supernodes first .. end-1 give.
template <class Visit> void for_each_update(const Analysis& a, int first, int end, Visit&& visit)
{
    for (int s = first; s < end; ++s) {
        const auto rows = a.rows(s);
        const int height = a.height(s);
        for (int k = a.width(s); k < height;) {
            const int target = a.supernode_of[rows[k]], above = a.first_column[target + 1], begin = k;
            while (k < height && rows[k] < above) ++k;
            visit(target, Source{s, begin, k - begin});
        }
    }
}

} // namespace

void find_sources(Analysis& a)
{
    const int chunks = chunks_for(a.plan.threads, a.row_index.size());
    const std::vector<int> cuts = even_cuts<std::int64_t>(a.row_start, chunks);
    group_by_key(
        a.source_start, a.supernodes(), chunks,
        [&](int chunk, const auto& emit) { for_each_update(a, cuts[chunk], cuts[chunk + 1], emit); },
        [&](std::int64_t count) { a.sources = Buffer<Source>(count); },
        [&](std::int64_t place, const Source& source) { a.sources[place] = source; });
}

// A supernode that reaches into the Schur complement gives no updates and is not factorized.
void count_operations(Analysis& a)
{
    const bool symmetric = is_symmetric(a.plan.type);
    a.work.resize(a.supernodes());
    for (int s = 0; s < a.supernodes(); ++s) {
        double work = 0;
        for (const Source& source : a.sources_of(s)) {
            if (a.is_schur(source.supernode)) continue;
            const double rows = a.height(source.supernode) - source.first;
            const double product = 2.0 * a.width(source.supernode) * source.count;
            work += product * (symmetric ? rows : 2 * rows - source.count);
        }
        if (!a.is_schur(s)) {
            const double width = a.width(s), below = double(a.below(s)) * width * width;
            const std::int64_t square = std::int64_t(a.width(s)) * a.width(s), linear = 5 * std::int64_t(a.width(s));
            work += symmetric ? width * width * width / 3 - double(square / 4) + double(linear / 12) + below
                              : 2 * width * width * width / 3 - double(square / 2) + double(linear / 6) + 2 * below;
        }
        a.work[s] = is_complex(a.plan.type) ? 4 * work : work;
    }
    a.operations = std::accumulate(a.work.begin(), a.work.end(), 0.0);
}

Schedule cut(const Analysis& a, double share) { return cut(a.parent, a.work, share); }

Schedule cut(const std::vector<int>& parent, const std::vector<double>& work, double share)
{
    const int count = int(parent.size());
    std::vector<double> total(work);                    // of the subtree
    double whole = 0;
    for (int s = 0; s < count; ++s) (parent[s] == -1 ? whole : total[parent[s]]) += total[s];

    struct Bundle { double work; int number, size; };
    std::vector<Bundle> bundles;
    std::vector<int> bundle_of(count, -1);              // -1: above the subtrees
    const double most = share * whole;
    for (int s = count - 1; s >= 0; --s) {
        if (parent[s] != -1 && bundle_of[parent[s]] != -1) {
            bundle_of[s] = bundle_of[parent[s]];
        } else if (total[s] <= most) {
            if (bundles.empty() || bundles.back().work + total[s] > most) bundles.push_back({0, int(bundles.size()), 0});
            bundles.back().work += total[s];
            bundle_of[s] = bundles.back().number;
        }
        if (bundle_of[s] != -1) ++bundles[bundle_of[s]].size;
    }
    std::sort(bundles.begin(), bundles.end(), [](const Bundle& x, const Bundle& y) {
        return x.work != y.work ? x.work > y.work : x.number > y.number;
    });

    Schedule schedule;
    schedule.subtrees = int(bundles.size());
    schedule.first.assign(1, 0);
    std::vector<int> next(bundles.size());              // where the next supernode of a bundle goes
    for (const Bundle& b : bundles) {
        next[b.number] = schedule.first.back();
        schedule.first.push_back(schedule.first.back() + b.size);
    }
    schedule.order.resize(count);
    for (int s = 0, above = schedule.first.back(); s < count; ++s) {
        if (bundle_of[s] != -1) schedule.order[next[bundle_of[s]]++] = s;
        else {
            schedule.order[above++] = s;
            schedule.first.push_back(above);
        }
    }
    // Deepest first: all branches get on at the same time, and nobody waits long for the one before.
    std::vector<int> depth(count);
    for (int s = count - 1; s >= 0; --s)
        if (parent[s] != -1) depth[s] = depth[parent[s]] + 1;
    std::stable_sort(schedule.order.begin() + schedule.first[schedule.subtrees], schedule.order.end(),
                     [&](int s, int t) { return depth[s] > depth[t]; });
    return schedule;
}

} // namespace vx
