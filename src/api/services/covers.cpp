// Steps of the dissections: covers of bipartite graphs, gains, sorts by key. Numbered from 0.

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "api/export.h"
#include "api/services/succeeds.h"
#include "sparse/magnitudes.h"
#include "vextral_services.h"

using vx::succeeds;

namespace {

/// What a walk along alternating paths from the vertices without a partner reaches.
enum Class : int { row_from_columns = 1, row_alone, row_from_rows, column_from_columns, column_alone, column_from_rows };

/// On which side a walk enters, as callers tell it.
constexpr int at_row = 10, at_column = 20;

/// Vertices of the side where it starts lead to all neighbours, those of the other side to their partner.
void walk(const int* bxadj, const int* badjncy, int root, const int* mate, int* classes, bool starts_here, int own, int other)
{
    struct Step { int vertex; bool here; };
    std::vector<Step> stack{{root, starts_here}};
    while (!stack.empty()) {
        const auto [v, here] = stack.back();
        stack.pop_back();
        const int wanted = here ? own : other;
        // Vertices are marked when taken off the stack, so one may lie on it several times; this
        // test drops the repeats and ends cycles.
        if (classes[v] == wanted) continue;
        classes[v] = wanted;
        // Neighbours go on in reverse, to come off in the order of the list.
        if (here)
            for (int k = bxadj[v + 1]; k-- > bxadj[v];) stack.push_back({badjncy[k], false});
        else if (mate[v] != -1) stack.push_back({mate[v], true});
    }
}

/// One augmenting path through the levels below `level`, where rows without a partner wait. Vertices that it has seen lead nowhere else.
bool augment(const int* bxadj, const int* badjncy, int start, int* mate, int* flag, const int* levels, int level)
{
    struct Step { int column, next; };
    std::vector<Step> path;
    const auto enter = [&](int column) {
        flag[column] = 2;
        path.push_back({column, bxadj[column]});
    };
    enter(start);
    while (!path.empty()) {
        const auto [column, at] = path.back();
        if (at == bxadj[column + 1]) {
            path.pop_back();
            continue;
        }
        ++path.back().next;
        // Column number s on the path looks for rows at level + 1 - s: for level 2 first at 2,
        // then at 1, then at 0. Flag 1 means reached by the search and not yet used.
        const int row = badjncy[at], below = level + 1 - int(path.size());
        if (flag[row] != 1 || levels[row] != below) continue;
        flag[row] = 2;
        if (below > 0) {
            enter(mate[row]);
            continue;
        }
        // Each column on the path takes the row that it was left by, which next has already
        // passed. That row's former column is the next on the path and gets a row of its own; the
        // last row had no partner, so the matching grows by one pair.
        for (const Step& step : path) {
            const int own = badjncy[step.next - 1];
            mate[step.column] = own;
            mate[own] = step.column;
        }
        return true;
    }
    return false;
}

} // namespace

extern "C" {

// at_row enters at a row, which leads to all its neighbours; with another code root is a column
// and leads to its partner.
EXPORT void METIS41PARALLELVEXTRAL_MinCover_ColDFS(const int* bxadj, const int* badjncy, int root, const int* mate, int* classes, int code)
{
    succeeds([&] { walk(bxadj, badjncy, root, mate, classes, code == at_row, row_from_rows, column_from_rows); });
}

// The mirror image: here columns lead to all neighbours and rows to their partner.
EXPORT void METIS41PARALLELVEXTRAL_MinCover_RowDFS(const int* bxadj, const int* badjncy, int root, const int* mate, int* classes, int code)
{
    succeeds([&] { walk(bxadj, badjncy, root, mate, classes, code == at_column, column_from_columns, row_from_columns); });
}

EXPORT int METIS41PARALLELVEXTRAL_MinCover_Augment(const int* bxadj, const int* badjncy, int start, int* mate, int* flag, int* level, int maxlevel)
{
    bool found = false;
    // Nothing in augment allocates once it has begun to change mate, so running out of memory
    // there leaves the matching intact.
    succeeds([&] { found = augment(bxadj, badjncy, start, mate, flag, level, maxlevel); });
    return found;
}

EXPORT void METIS41PARALLELVEXTRAL_MinCover_Decompose(const int* bxadj, const int* badjncy, int a, int b, const int* mate, int* cover, int* csize)
{
    *csize = 0;
    succeeds([&] {
        // These first classes stay with the vertices that no walk reaches. mate has to be a
        // largest matching, or a vertex could be reached from both sides.
        std::vector<int> classes(b, column_alone);
        std::fill_n(classes.begin(), a, row_alone);
        for (int v = 0; v < a; ++v)
            if (mate[v] == -1) walk(bxadj, badjncy, v, mate, classes.data(), true, row_from_rows, column_from_rows);
        for (int v = a; v < b; ++v)
            if (mate[v] == -1) walk(bxadj, badjncy, v, mate, classes.data(), true, column_from_columns, row_from_columns);
        const auto count = [&](int wanted) { return int(std::ranges::count(classes, wanted)); };
        const int one = count(row_from_columns), two = count(row_alone), five = count(column_alone), six = count(column_from_rows);
        // Rows and columns that are alone are partners of each other, so either group completes a
        // cover of the same size. With one = 3, two = five = 2, six = 1 the rows give |3 + 2 - 1|
        // = 4, the columns |3 - 2 - 1| = 0, and the columns are taken, as they are on a tie.
        const int undecided = std::abs(one + two - six) < std::abs(one - five - six) ? row_alone : column_alone;     // the more even cover
        for (int v = 0; v < b; ++v)
            if (classes[v] == row_from_columns || classes[v] == column_from_rows || classes[v] == undecided) cover[(*csize)++] = v;
    });
}

EXPORT void METIS41PARALLELVEXTRAL_MinCover(const int* bxadj, const int* badjncy, int a, int b, int* cover, int* csize)
{
    *csize = 0;
    succeeds([&] {
        std::vector<int> mate(b, -1), flag(b), level(b), queue, ends;
        // Greedy start: a row takes its first free neighbour, which leaves less to do for the
        // rounds below.
        for (int v = 0; v < a; ++v)
            for (int k = bxadj[v]; k < bxadj[v + 1] && mate[v] == -1; ++k)
                if (mate[badjncy[k]] == -1) mate[mate[v] = badjncy[k]] = v;
        for (;;) {                                      // shortest augmenting paths, as many at once as have no vertex in common
            std::ranges::fill(flag, 0);
            std::ranges::fill(level, -1);
            queue.clear();
            ends.clear();
            for (int v = 0; v < a; ++v)
                if (mate[v] == -1) level[v] = 0, queue.push_back(v);
            int longest = b;
            for (std::size_t q = 0; q < queue.size(); ++q) {
                const int row = queue[q];
                // Levels do not fall along the queue, so nothing after this row matters either.
                if (level[row] > longest) break;
                flag[row] = 1;
                for (int k = bxadj[row]; k < bxadj[row + 1]; ++k) {
                    const int column = badjncy[k];
                    if (flag[column] != 0) continue;
                    flag[column] = 1;
                    // The first free column fixes the length of this round: deeper rows are not
                    // queued any more, and further free columns come from rows of this same level.
                    if (mate[column] == -1) longest = level[row], ends.push_back(column);
                    else if (level[row] < longest) level[mate[column]] = level[row] + 1, queue.push_back(mate[column]);
                }
            }
            // No free column within reach means that the matching is as large as it can be.
            if (ends.empty()) break;
            // A path may fail because an earlier one used its vertices. The first one succeeds, so
            // every round enlarges the matching and the loop ends.
            for (const int column : ends) augment(bxadj, badjncy, column, mate.data(), flag.data(), level.data(), longest);
        }
        METIS41PARALLELVEXTRAL_MinCover_Decompose(bxadj, badjncy, a, b, mate.data(), cover, csize);
    });
}

EXPORT int METIS41PARALLELVEXTRAL_ComputeMaxNodeGain(int nvtxs, const int* xadj, const int* adjncy, const int* vwgt)
{
    int most = 0;
    for (int v = 0; v < nvtxs; ++v) {
        int sum = 0;
        for (int k = xadj[v]; k < xadj[v + 1]; ++k) sum += vwgt[adjncy[k]];
        most = std::max(most, sum);
    }
    return most;
}

EXPORT int ComputeMaxNodeGain_parallel(int nvtxs, const int* xadj, const int* adjncy, const int* vwgt, int)
{
    return METIS41PARALLELVEXTRAL_ComputeMaxNodeGain(nvtxs, xadj, adjncy, vwgt);
}

EXPORT void METIS41PARALLELVEXTRAL_ikeysort(int n, pnd_keyval* records)
{
    std::sort(records, records + std::max(n, 0), [](const pnd_keyval& x, const pnd_keyval& y) { return x.key < y.key; });
}

EXPORT void ikeysort_vextral(int n, pnd_keyval* records, int) { METIS41PARALLELVEXTRAL_ikeysort(n, records); }

// Counting sort for keys from 0 to max, stable with regard to tperm. Counts go in one place up, so
// that after summing next[k] is the first place of key k. Keys 1 0 1 taken in the order 2 1 0 give
// perm 1 2 0.
EXPORT void METIS41PARALLELVEXTRAL_BucketSortKeysInc(int n, int max, const int* keys, const int* tperm, int* perm)
{
    succeeds([&] {
        std::vector<int> next(max + 2);
        for (int i = 0; i < n; ++i) ++next[keys[i] + 1];
        for (int k = 0; k < max; ++k) next[k + 1] += next[k];
        for (int i = 0; i < n; ++i) perm[next[keys[tperm[i]]]++] = tperm[i];
    });
}

EXPORT void metis_quicksort_int_int(int* keys, int* values, int lo, int hi) { vx::sort_with(keys, values, lo, hi); }

} // extern "C"
