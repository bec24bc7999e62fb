// From an ordered graph to the structure of its factor and the places of the matrix's entries there, on arrays numbered from 1.

#include <algorithm>
#include <numeric>
#include <vector>

#include "api/export.h"
#include "api/inverse.h"
#include "api/numbering.h"
#include "api/services/succeeds.h"
#include "base/error.h"
#include "sparse/arrange.h"
#include "symbolic/structure.h"
#include "vextral_services.h"

using vx::from_0;
using vx::succeeds;

namespace {

/// Supernodes and their rows as callers hold them; s, columns and rows count from 1.
struct Structure {
    // xsuper has an entry more than there are supernodes, so that the end of the last can be read
    // like any other: {1, 3, 6} are columns 1 to 2 and 3 to 5. snode goes the other way, from a
    // column to its supernode.
    const int *xsuper, *snode;
    // Supernode s has its rows in lindx from xlindx[s - 1] to xlindx[s] - 1, counted from 1. The
    // pointers are borrowed, so the callers' arrays must outlive this object.
    const std::int64_t* xlindx;
    const int* lindx;

    int first(int s) const { return xsuper[s - 1]; }
    int width(int s) const { return xsuper[s] - xsuper[s - 1]; }
    std::int64_t height(int s) const { return xlindx[s] - xlindx[s - 1]; }

    /// The place of a row among those of a supernode, from 0. Throws where it has no such row: this is the structure of another matrix, or of one in blocks.
    std::int64_t place(int s, int row) const
    {
        // The binary search needs the rows of a supernode in ascending order. Rows {3, 4, 8, 9}
        // give place 2 for row 8, while row 7 stops at 8 and throws.
        const int *const begin = lindx + xlindx[s - 1] - 1, *const end = lindx + xlindx[s] - 1;
        const int* const found = std::lower_bound(begin, end, row);
        if (found == end || *found != row) throw vx::Failure(vx::ErrorClass::input, 0, "an entry has no place in the factor");
        return found - begin;
    }
};

/// The supernode of each column. Throws when they are not all there.
std::vector<int> supernodes(int n, int count, const int* xsuper)
{
    // This check also bounds the loop below: with xsuper[count] at n + 1, the inner while stops at
    // supernode count at the latest. No columns need no supernodes, so n = 0 passes with an empty
    // result.
    if (n > 0 && (count < 1 || xsuper[count] != n + 1)) throw vx::Failure(vx::ErrorClass::input, 0, "the supernodes are for another matrix");
    std::vector<int> result(n);
    // s is never set back, since both columns and supernodes ascend. With xsuper {1, 3, 6} and n =
    // 5 the result is 1, 1, 2, 2, 2.
    for (int s = 1, j = 1; j <= n; result[j++ - 1] = s)
        while (j >= xsuper[s]) ++s;
    return result;
}

/// Rows with ascending columns of items that were made one by one.
class Items {
public:
    // Group and member come in from 1 and are kept from 0, but entry stays as given: it comes out
    // again as the source that callers get in luperm, which counts from 1.
    void add(int group, int member, int entry) { items_.push_back({group - 1, member - 1, entry}); }
    vx::Arranged grouped(int n) const { return arrange(n, n, items_); }
    std::size_t size() const { return items_.size(); }

private:
    std::vector<vx::Placed> items_;
};

/// Calls visit(target, source, remaining) when source has rows in target, another supernode; so many from the first of them on.
template <class Visit> void for_each_target(const Structure& a, int first, int last, int from_column, Visit&& visit)
{
    // Rows ascend, so those in one target lie together and a change of target is enough to visit
    // it once. Take supernode 1 with columns 1 to 2 and rows {1, 2, 5, 6, 9}, where 5 and 6 belong
    // to supernode 3 and 9 to supernode 5: it visits target 3 with 3 rows remaining and target 5
    // with 1.
    for (int s = first; s <= last; ++s) {
        int before = 0;
        // The first row is passed over because it is the supernode's own first column. The other
        // rows of its diagonal block are left out by the test against s.
        for (std::int64_t p = a.xlindx[s - 1] + 1; p < a.xlindx[s]; ++p) {
            if (a.lindx[p - 1] < from_column) continue;
            const int target = a.snode[a.lindx[p - 1] - 1];
            if (target != before && target != s) visit(target, s, int(a.xlindx[s] - p));
            before = target;
        }
    }
}

/// Whether there are lists of updates by supernode alone.
bool has_one_level(int domains, int scheduled) { return domains <= 1 || scheduled == 0; }

/// Where callers get lists of updates, one behind the other.
struct UpdateLists {
    // start needs room for one entry more than there are lists. List l lies in supernode and rows
    // from start[l - 1] to start[l] - 1, from 1, and an empty list has both ends equal.
    int *start, *supernode, *rows;

    /// Calls add(list, supernode, rows) for all of them in produce(add), which runs twice. Returns how many there are.
    template <class Produce> int fill(int lists, Produce&& produce) const
    {
        // The first run of produce counts, the second places, so both must make the same calls.
        // Counts of 2, 0 and 1 make start {1, 3, 3, 4}: list 1 has places 1 and 2, list 2 none,
        // list 3 place 3, and 3 is returned.
        std::fill_n(start, lists + 1, 0);
        produce([&](int list, int, int) { ++start[list]; });
        start[0] = 1;
        std::partial_sum(start, start + lists + 1, start);
        // The places are handed out from a copy, as start itself must keep the beginnings for the
        // caller. Within a list the updates stay in the order in which they were produced.
        std::vector<int> next(start, start + lists + 1);
        produce([&](int list, int from, int remaining) {
            const int at = next[list - 1]++;
            supernode[at - 1] = from;
            rows[at - 1] = remaining;
        });
        return start[lists] - 1;
    }
};

/// Ranges of supernodes, by number from 1.
struct Domains {
    const int* ranges;

    int first(int d) const { return ranges[2 * d - 2]; }
    int last(int d) const { return ranges[2 * d - 1]; }
};

/// A list of targets for each supernode.
int list_targets(const Structure& a, int supernodes, const UpdateLists& lists)
{
    // Here the lists belong to the sources, and what goes into the supernode array is the first
    // column of the target, not its number. From column 1 on means that no row is left out.
    return lists.fill(supernodes, [&](auto&& add) {
        for_each_target(a, 1, supernodes, 1, [&](int target, int s, int remaining) { add(s, a.first(target), remaining); });
    });
}

/// For each of the supernodes behind `before`, which separate the domains, the sources from each of these and from their own kind.
int list_sources(const Structure& a, const Domains& domains, int blocks, int before, int separators, const UpdateLists& lists)
{
    // Each separator supernode has a run of as many lists as there are blocks, one for each range
    // of sources. With before = 6 and 3 blocks, updates from range 2 to supernode 8 go to list (8
    // - 6 - 1) * 3 + 2 = 5. The last range holds the separators themselves, so it must follow
    // those of the domains in ddist.
    return lists.fill(blocks * separators, [&](auto&& add) {
        for (int d = 1; d <= blocks; ++d)
            for_each_target(a, domains.first(d), domains.last(d), a.first(before + 1),
                            [&](int target, int s, int remaining) { add((target - before - 1) * blocks + d, s, remaining); });
    });
}

/// The same within groups of so many blocks, the last of which separates the others, then from the groups to the supernodes above all of them, and
/// among these. most: of each such block.
int list_sources_of_groups(const Structure& a, const Domains& domains, int groups, int blocks, int most, const UpdateLists& lists)
{
    // The lists come in three parts: `all` within the groups, `all` from the groups to the top,
    // and `most` among the top supernodes. Each group gets room for the largest separator, so
    // smaller ones leave empty lists. 2 groups of 3 blocks with most = 4 make group = 12, all = 24
    // and 52 lists.
    const int top = groups * blocks + 1, first_top = domains.first(top), group = most * blocks, all = groups * group;
    return lists.fill(most + 2 * all, [&](auto&& add) {
        for (int d = 1; d < top; ++d) {
            // j counts groups from 0 and block counts from 1 within the group; own to own_last are
            // the supernodes of the group's last block. With 3 blocks, d = 5 is block 2 of group j
            // = 1, whose separator is range 6.
            const int j = (d - 1) / blocks, block = (d - 1) % blocks + 1, own = domains.first((j + 1) * blocks), own_last = domains.last((j + 1) * blocks);
            for_each_target(a, domains.first(d), domains.last(d), a.first(own), [&](int target, int s, int remaining) {
                // With the sizes above, d = 5 puts an update to the third top supernode in list 24
                // + 12 + 2 * 3 + 2 = 44, and one to the second supernode of its own separator in
                // list 12 + 3 + 2 = 17. Targets between own_last and first_top get no list.
                if (target >= first_top) add(all + j * group + (target - first_top) * blocks + block, s, remaining);
                else if (target <= own_last) add(j * group + (target - own) * blocks + block, s, remaining);
            });
        }
        for_each_target(a, first_top, domains.last(top), a.first(first_top),
                        [&](int target, int s, int remaining) { add(2 * all + target - first_top + 1, s, remaining); });
    });
}

} // namespace

extern "C" {

// Chains the tree, the column counts and the supernodes, each step working on what the one before
// left, then turns ddist from ranges of columns into ranges of supernodes. ddist needs room for
// one pair more than there are leaves.
EXPORT void sfinit_vextral_(const int* n, const int*, const int* ndom, const int* lddist, const int* xadj, const int* adjncy,
                            int* ddist, const int* perm, const int* invp, int* colcount, std::int64_t* nnzl0, std::int64_t* nsub,
                            int* nsuper, int* snode, int* xsuper, int* work, const int* maxsup, int* maxsnd, const int*,
                            const int* word1, const int* word2, const int* ntrail, const int* impp, const int* dpn, const int* npow)
{
    *nsuper = *maxsnd = 0;
    *nsub = *nnzl0 = 0;
    // The results are zeroed first, so an empty matrix returns with defined counts and none of its
    // arrays touched.
    if (*n < 1) return;
    // The first n entries of work hold the tree through all three calls below; the parts handed
    // out as further work begin behind them.
    int* const parent = work;
    etdr_vextral_(n, ndom, lddist, ddist, xadj, adjncy, perm, invp, parent, work + *n, work + 2 * *n, work + 3 * *n, word1, word2);
    lnnt_vextral_(n, xadj, adjncy, perm, invp, parent, nnzl0, snode, colcount, work + *n);
    fndspa_vextral_(parent, colcount, nsub, nsuper, snode, maxsup, maxsnd, n, ntrail);
    fndspb_vextral_(nsuper, snode, xsuper, n);

    const int leaves = *impp > 0 ? *npow * (*dpn + 1) : std::max(*ndom, 0);
    for (int d = 0; d < leaves; ++d) {                  // a supernode that goes on behind a domain belongs to what follows
        int& last = ddist[2 * d + 1];
        // Counted from 0, snode[last] is the column after the domain. If a domain ends at column 4
        // and snode is {1, 1, 2, 2, 2}, column 5 continues supernode 2, so the domain ends with
        // supernode 1.
        const bool goes_on = last < *n && snode[last] == snode[last - 1];
        ddist[2 * d] = snode[ddist[2 * d] - 1];
        last = snode[last - 1] - goes_on;
    }
    // One more range takes everything behind the last leaf up to the last supernode, or all
    // supernodes where there are no leaves. The lists of updates rely on this pair as the range of
    // the separators.
    ddist[2 * leaves] = leaves > 0 ? ddist[2 * leaves - 1] + 1 : 1;
    ddist[2 * leaves + 1] = *nsuper;
}

// Lays out the starts of rows and values from the column counts alone, then finds the rows
// themselves. iflag is -2 where the counts don't fit the graph or nsub, and -1 where the work
// threw.
EXPORT void symfct_vextral_(const int* n, const int*, const int*, const int* xadj, const int* adjncy, const int* perm, const int* invp,
                            const int* colcount, const int* nsuper, const int* xsuper, const int* snode, const std::int64_t* nsub,
                            std::int64_t* xlindx, int* lindx, std::int64_t* xlnz, std::int64_t* xunz, const int*, int*, int*, int*,
                            const int*, const int*, const int*, int* maxlbk, int* maxubk, const int*, const int*, int* iflag)
{
    *iflag = *maxlbk = *maxubk = 0;
    if (*n < 1) return;
    *maxlbk = *maxubk = 1;
    xlindx[0] = xlnz[0] = xunz[0] = 1;
    for (int s = 0; s < *nsuper; ++s) {
        // The count of a supernode's first column is the number of rows that all its columns share
        // in storage, so later columns take the full height too. With 2 columns and height 5, xlnz
        // grows by 5 for each column and xunz by 3, as the diagonal block is kept with L alone.
        const int first = xsuper[s] - 1, end = xsuper[s + 1] - 1, height = colcount[first];
        xlindx[s + 1] = xlindx[s] + height;
        for (int j = first; j < end; ++j) {
            xlnz[j + 1] = xlnz[j] + height;
            xunz[j + 1] = xunz[j] + height - (end - first);
        }
    }
    *maxlbk = std::max(1, vx::shortened(xlnz[*n] - 1));
    *maxubk = std::max(1, vx::shortened(xunz[*n] - 1));
    // The heights must add up to nsub before a row is written to lindx. 3 supernodes of heights 5,
    // 4 and 2 need nsub = 11 and end with xlindx[3] = 12.
    if (xlindx[*nsuper] != *nsub + 1) {
        *iflag = -2;
        return;
    }
    const bool done = succeeds([&] {
        // graph.start counts from 0 after the conversion, so its last value is the number of
        // neighbours to copy. The entries of adjncy still count from 1 and are lowered one by one.
        vx::Pattern graph{*n, from_0<int>(xadj, *n + 1), {}};
        graph.index.assign(adjncy, adjncy + graph.start.back());
        for (int& v : graph.index) --v;
        vx::Analysis a;
        a.n = *n;
        a.perm = from_0<int>(perm, *n);
        a.position = from_0<int>(invp, *n);
        a.first_column = from_0<int>(xsuper, *nsuper + 1);
        a.supernode_of = from_0<int>(snode, *n);
        a.row_start = from_0<std::int64_t>(xlindx, *nsuper + 1);
        vx::Evaluation known = vx::evaluate(graph, a.perm, 1);
        known.shape.entries = {};                           // the columns of the caller's supernodes may differ
        known.graph = renumbered(graph, a.perm, a.position);
        // The counts are computed again from the graph and compared with the caller's. Leaving the
        // lambda here counts as success for succeeds, so the -2 isn't replaced by -1 below.
        if (!std::equal(known.shape.count.begin(), known.shape.count.end(), colcount)) {
            *iflag = -2;
            return;
        }
        a.parent.resize(*nsuper);
        for (int s = 0; s < *nsuper; ++s) {
            // The parent of a supernode is the supernode of its last column's parent, as the
            // parents of its other columns lie within it. A root keeps -1.
            const int up = known.shape.parent[a.first_column[s + 1] - 1];
            a.parent[s] = up == -1 ? -1 : a.supernode_of[up];
        }
        find_rows(a, known);
        // lindx is written at the very end, so after an exception or a mismatch it is as the
        // caller left it.
        for (std::size_t k = 0; k < a.row_index.size(); ++k) lindx[k] = a.row_index[k] + 1;
    });
    if (!done) *iflag = -1;
}

// Builds the lists of updates in one of three forms: by source for one level, by separator
// supernode and domain for two, or by group as well. Their number, and with it the room needed in
// xup, differs between the forms: nsuper lists for the first, nsepbk * (ndom + 1) for the second.
EXPORT void blkpre_vextral_(const int* nsuper, const int*, const int*, const std::int64_t* xlindx, const int* lindx, const std::int64_t*,
                            const std::int64_t*, int*, int*, int*, int*, const int* nmod, const int* snode, const int* xsuper, int* error,
                            int* xnmod, int* xup, int* up, int* uplen, int* lenup, const int* ndom, const int* ddist, const int*, int* nsepbk,
                            const int* ipsch1, const int* nthrd, const int* nmpp, const int* impp, int* maxblk)
{
    const Structure a{xsuper, snode, xlindx, lindx};
    const Domains domains{ddist};
    const UpdateLists lists{xup, up, uplen};
    *error = 0;
    *maxblk = -1;
    *nsepbk = 1;
    const bool done = succeeds([&] {
        if (has_one_level(*ndom, *ipsch1)) {
            xnmod[0] = 1;
            // The first supernode gets an empty range, and nmod[0] isn't read. nmod {7, 2, 3}
            // makes xnmod {1, 1, 3, 6}.
            for (int s = 1; s <= *nsuper; ++s) xnmod[s] = s == 1 ? 1 : xnmod[s - 1] + nmod[s - 1];
            *lenup = 1 + list_targets(a, *nsuper, lists);
        } else if (*impp < 1) {
            // The domains come first among the supernodes, so all behind the last one's end are
            // separators. The range after the domains must be set in ddist, since it is read as
            // block ndom + 1.
            const int before = domains.last(*ndom);
            *nsepbk = *nsuper - before;
            *lenup = list_sources(a, domains, *ndom + 1, before, *nsepbk, lists);
        } else {
            // A group has nthrd domains and its own separator, and the range behind all groups is
            // the top. 2 groups of 3 threads have ranges 1 to 8, and the top is range 9.
            const int blocks = *nthrd + 1, top = *nmpp * blocks + 1;
            *nsepbk = *maxblk = domains.last(top) - domains.first(top) + 1;
            // maxblk is the largest number of supernodes in the top or in any group's separator.
            // The numbering of the lists needs this bound, or the lists of one group would run
            // into those of the next.
            for (int j = 1; j <= *nmpp; ++j) *maxblk = std::max(*maxblk, domains.last(j * blocks) - domains.first(j * blocks) + 1);
            *lenup = list_sources_of_groups(a, domains, *nmpp, blocks, *maxblk, lists);
        }
    });
    if (!done) *error = -1;
}

EXPORT void reorder3_vextral_(const int* nsuper, const int* n, const int* lenup_max, const std::int64_t* xlindx, const int* lindx,
                              const std::int64_t* xlnz, const std::int64_t* xunz, int* work, const int*, const int* nmod, const int* snode,
                              const int* xsuper, int* error, int* xnmod, int* xup, int* up, int* uplen, int* lenmod, int* lenup,
                              const int* ndom, const int* ddist, const int* word, int* nsepbk, const int* ipsch1, const int* nthrd,
                              const int* nmpp, const int* impp, int* maxblk, int* ntopl)
{
    // work stands in for four arguments that the called function leaves unnamed, so nothing is
    // read or written through it.
    blkpre_vextral_(nsuper, n, lenup_max, xlindx, lindx, xlnz, xunz, work, work, work, work, nmod, snode, xsuper, error, xnmod, xup, up, uplen,
                    lenup, ndom, ddist, word, nsepbk, ipsch1, nthrd, nmpp, impp, maxblk);
    const bool one_level = has_one_level(*ndom, *ipsch1);
    *lenmod = one_level && *error == 0 ? xnmod[*nsuper] : 1;
    if (one_level || *impp != 2) return;
    // The pair of the top range lies behind nmpp * (nthrd + 1) others. The difference below is the
    // number of values of L from the first column of its first supernode to the last column of its
    // last.
    const int* const top = ddist + 2 * *nmpp * (*nthrd + 1);
    *ntopl = int(xlnz[xsuper[top[1]] - 1] - xlnz[xsuper[top[0] - 1] - 1]);
}

// Maps the entries of a matrix of which L alone is stored. Each goes to the lower triangle of the
// factor, in order of column and row; map2 has its place there, luperm its number in the input.
EXPORT void invs_perm_mod_vextral_(const int* n, const int* ia, const int* ja, const int* perm, const int* invp, const int* nsuper,
                                   const int* xsuper, const std::int64_t* xlindx, const int* lindx, const std::int64_t* xlnz,
                                   int* luperm, int*, int*, int*, int*, int*, int*, int* map1, std::int64_t* map2, int* map5,
                                   const int* iscale)
{
    const bool done = succeeds([&] {
        const std::vector<int> snode = supernodes(*n, *nsuper, xsuper);
        const Structure a{xsuper, snode.data(), xlindx, lindx};
        Items items;
        std::vector<char> turned(ia[*n] - 1);
        for (int i = 1; i <= *n; ++i)
            for (int e = ia[i - 1]; e < ia[i]; ++e) {
                // The order of the factor can put an entry on either side of the diagonal,
                // whatever side it had in the matrix. The smaller number becomes the column, and
                // turned remembers that the two were exchanged.
                const int row = invp[i - 1], column = invp[ja[e - 1] - 1];
                items.add(std::min(row, column), std::max(row, column), e);
                turned[e - 1] = row < column;
            }
        const vx::Arranged sorted = items.grouped(*n);
        vx::write_from_1(sorted.start, map1);
        for (int j = 1; j <= *n; ++j)
            for (int k = sorted.start[j - 1]; k < sorted.start[j]; ++k) {
                const int s = snode[j - 1], f = a.first(s), row = sorted.column[k] + 1;
                // Places begin at 1 at the lowest, so the sign is free to tell that an entry was
                // turned.
                const std::int64_t start = std::max<std::int64_t>(xlnz[f - 1], 1);
                // Columns 3 to 4 of height 5 with xlnz[2] = 11 put an entry of column 4 in the
                // supernode's third row at 11 + 1 * 5 + 2 = 18, or -18 if it was turned.
                const std::int64_t place = start + (j - f) * a.height(s) + a.place(s, row);
                luperm[k] = sorted.source[k];
                map2[k] = turned[luperm[k] - 1] ? -place : place;
                if (*iscale != 0) map5[k] = perm[row - 1];
            }
    });
    // A failure shows as 0 in the first entry of map1, where a finished map has the start of the
    // first column, 1.
    if (!done) *map1 = 0;
}

// Maps the entries of a matrix with both L and U: map1 and map2 go with L by columns, map3 and
// map4 with U by rows. Rows may have an order other than the columns' here, so they have a
// position of their own.
EXPORT void inv_perm_mod_mod_vextral_(const int* n, const int* ia, const int* ja, const int* perm, const int* invp, const int* nsuper,
                                      const int* xsuper, const std::int64_t* xlindx, const int* lindx, const std::int64_t* xlnz,
                                      const std::int64_t* xunz, int* luperm, int*, int*, int*, int*, const int* ktype,
                                      const int* mc64perm, int*, int* map1, std::int64_t* map2, int* map3, std::int64_t* map4,
                                      int* map5, int* w2, int* w, const int* iscale)
{
    const bool done = succeeds([&] {
        const std::vector<int> snode = supernodes(*n, *nsuper, xsuper);
        std::vector<int> position(*n), input_row(*n);                       // by row of the matrix, by row of the factor
        for (int k = 1; k <= *n; ++k) {
            // From ktype 11 on the rows are also exchanged by mc64perm. With perm[0] = 3 and
            // mc64perm[2] = 5, row 1 of the factor is row 5 of the matrix, and position[4] becomes
            // 1.
            input_row[k - 1] = *ktype >= 11 ? mc64perm[perm[k - 1] - 1] : perm[k - 1];
            position[input_row[k - 1] - 1] = k;
        }
        const Structure a{xsuper, snode.data(), xlindx, lindx};
        Items lower, upper;
        for (int i = 1; i <= *n; ++i)
            for (int e = ia[i - 1]; e < ia[i]; ++e) {
                const int row = position[i - 1], column = invp[ja[e - 1] - 1];
                // An entry belongs to U where its column lies behind the whole supernode of its
                // row. Those above the diagonal but within a diagonal block go to L, which stores
                // the block in full.
                if (column >= xsuper[snode[row - 1]]) upper.add(row, column, e);
                else lower.add(column, row, e);
            }
        const auto write = [&](const vx::Arranged& sorted, const std::int64_t* start, int skipped_rows, int first, int* map, std::int64_t* places) {
            vx::write_from_1(sorted.start, map);
            for (int j = 1; j <= *n; ++j)
                for (int k = sorted.start[j - 1]; k < sorted.start[j]; ++k) {
                    // skipped is the width of the supernode for U, whose rows are stored without
                    // the diagonal block, and 0 for L. With columns 3 to 4, height 5 and xunz[2] =
                    // 7, the entry of row 4 in the supernode's third place is at 7 + 1 * (5 - 2) +
                    // 2 - 2 = 10.
                    const int s = snode[j - 1], f = a.first(s), skipped = skipped_rows * a.width(s), other = sorted.column[k] + 1;
                    places[k] = start[f - 1] + (j - f) * (a.height(s) - skipped) + a.place(s, other) - skipped;
                    luperm[first + k] = sorted.source[k];
                    // map5 gets the row of the matrix in both cases: in U the group j is the row,
                    // in L the member is.
                    if (*iscale != 0) map5[first + k] = input_row[(skipped_rows ? j : other) - 1];
                }
        };
        write(lower.grouped(*n), xlnz, 0, 0, map1, map2);
        // The entries of U follow those of L at once in luperm and map5. *w2 is the number in L
        // rounded up to an even one: 7 entries put the first of U at index 7 and give *w2 = 8.
        write(upper.grouped(*n), xunz, 1, int(lower.size()), map3, map4);
        *w = int(upper.size());
        *w2 = int(lower.size() + lower.size() % 2);
    });
    if (!done) *map1 = 0;
}

// ---- Matrices stored in another way ---------------------------------------------------------------------------------------------

EXPORT void symcsr_to_fullcsr_(const int* n, int* ia, int* ja, double* a, const int* mtype)
{
    if (*mtype != -2 && *mtype != 6) return;
    succeeds([&] { vx::WholeMatrix({*n, ia, ja, 1}, *mtype == 6).write(ia, ja, a); });      // fails before it writes
}

// Takes the last ndense entries off each row, then replaces rows and columns by blocks of nblk.
// comi[0] goes on counting rows, not blocks, which is what the expanding function divides by nblk.
EXPORT void compressstructuresiaja_(int* comi, const int* nblk, const int* ndense, int* ia, int* ja, int* error)
{
    const int n = comi[0], b = *nblk, dense = std::clamp(*ndense, 0, n), inner = n - dense;
    *error = 0;
    if (dense > 0) {
        // Rows move in ascending order, so none is overwritten before its turn, and ia[i] still
        // has its old value when the length is taken. With 2 dense columns, ia {1, 6, 10} becomes
        // {1, 4, 6}. The step for inner + 1 has nothing to move and sets the end.
        for (int i = 2; i <= inner + 1; ++i) {          // row i-1 has been moved, what follows moves left
            const int from = ia[i - 1], length = i <= inner ? ia[i] - from - dense : 0, by = dense * (i - 1);
            std::copy_n(ja + from - 1, length, ja + from - by - 1);
            ia[i - 1] = from - by;
        }
        comi[0] = b < 2 ? n : inner;
    }
    if (b < 2) return;
    const int blocks = inner / b;
    if (!succeeds([&] {
            // The old starts are copied because ia is overwritten while later rows are still to be
            // read. The copy is made before any write.
            const std::vector<int> start(ia, ia + blocks * b + 1);
            ia[0] = 1;
            for (int k = 0; k < blocks; ++k) {
                // The first row of each block row stands for all of them, so it must hold whole
                // blocks, nblk entries for each. Its every nblk-th entry is the first column of a
                // block: with nblk = 3, column 7 becomes block 7 / 3 + 1 = 3.
                const int from = start[k * b], count = (start[k * b + 1] - from) / b;
                for (int t = 0; t < count; ++t) ja[ia[k] + t - 1] = ja[from + t * b - 1] / b + 1;
                ia[k + 1] = ia[k] + count;
            }
        })) {
        *error = -3;
        return;
    }
    comi[0] = blocks * b + dense;
}

// Puts the dense columns back at the end of each row. ja needs room for ndense more entries in
// each of the inner rows.
EXPORT void expandstructuresiajadensecolumns_(const int* n, const int* ndense, int* ia, int* ja, int*)
{
    const int dense = *ndense, inner = *n - dense;
    // Rows move right, so the last goes first and ia[i - 1] is still old when it is read. With 2
    // inner rows and 2 dense columns, ia {1, 4, 6} becomes {1, 6, 10}, and each row ends with
    // columns 3 and 4.
    for (int i = inner; i >= 1; --i) {
        const int from = ia[i - 1], length = ia[i] - from, to = from + dense * (i - 1);
        std::copy_backward(ja + from - 1, ja + from - 1 + length, ja + to - 1 + length);
        std::iota(ja + to - 1 + length, ja + to - 1 + length + dense, inner + 1);
        ia[i] += dense * i;
    }
}

EXPORT void expandstructuresiajablocks_(int* order, const int* nblk, int* ia, int* ja, int* error)
{
    const int b = *nblk, blocks = b > 0 ? *order / b : 0;
    if (!succeeds([&] {
            // Both arrays grow in place, so the blocks are read from copies. ja needs room for all
            // the entries written below.
            const std::vector<int> start(ia, ia + blocks + 1), block(ja, ja + start.back() - 1);
            int next = 1;
            // row counts from 0 and column from 1, so column > row keeps the diagonal and what is
            // right of it. With nblk = 2, a first block row with blocks 1 and 2 gives columns 1 to
            // 4, then 2 to 4, and ia begins 1, 5, 8.
            for (int row = 0; row < blocks * b; ++row) {
                ia[row] = next;
                for (int e = start[row / b]; e < start[row / b + 1]; ++e)
                    for (int column = (block[e - 1] - 1) * b + 1; column <= block[e - 1] * b; ++column)
                        if (column > row) ja[next++ - 1] = column;
            }
            ia[blocks * b] = next;
        })) {
        *error = -3;
        return;
    }
    *order = blocks * b;
}

} // extern "C"
