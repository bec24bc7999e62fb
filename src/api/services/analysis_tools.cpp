// Steps of the symbolic factorization, on arrays that are numbered from 1.

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "api/export.h"
#include "api/numbering.h"
#include "api/services/succeeds.h"
#include "sparse/values.h"
#include "symbolic/structure.h"
#include "vextral_services.h"

using vx::from_0, vx::shortened, vx::succeeds;

namespace {

/// Supernodes, their rows and sources.
vx::Analysis structure_of(int n, int supernodes, const int* xsuper, const int* snode, const std::int64_t* xlindx, const int* lindx)
{
    vx::Analysis a;
    a.n = n;
    a.first_column = from_0<int>(xsuper, supernodes + 1);
    a.supernode_of = from_0<int>(snode, n);
    a.row_start = from_0<std::int64_t>(xlindx, supernodes + 1);
    a.row_index = vx::Buffer<int>(a.row_start.back());
    std::transform(lindx, lindx + a.row_start.back(), a.row_index.data(), [](int row) { return row - 1; });
    a.lower_start.resize(supernodes + 1);
    // Each supernode takes a full block of height × width values, 5 × 2 = 10 for instance. The
    // cast is needed, since 70000 × 40000 is beyond int.
    for (int s = 0; s < supernodes; ++s) a.lower_start[s + 1] = a.lower_start[s] + std::int64_t(a.height(s)) * a.width(s);
    find_sources(a);
    return a;
}

/// Calls visit(target, source, rows) for each update; the source has so many rows from the first inside the target on.
template <class Visit> void for_each_update(const vx::Analysis& a, Visit&& visit)
{
    for (int t = 0; t < a.supernodes(); ++t)
        for (const vx::Source& source : a.sources_of(t)) visit(t, source, a.height(source.supernode) - source.first);
}

struct UpdateSize { std::int64_t block, space; };

/// The product that an update needs at one time, and the space for it together with what it is scattered from.
UpdateSize update_size(const vx::Analysis& a, int target, const vx::Source& source, int rows)
{
    const std::int64_t width = a.width(source.supernode), count = source.count, block = count * width;
    // The rows of the source from here on are a subset of the target's rows. Equal numbers
    // therefore mean equal rows, and the product needs no scattering.
    if (rows == a.height(target)) return {block, block};
    if (width == 1) return {rows, rows};
    const auto from = a.rows(source.supernode), to = a.rows(target);
    const auto place = [&](int row) { return std::lower_bound(to.begin(), to.end(), row) - to.begin(); };
    // Compares the number of rows with the distance between the places of the first and the last
    // in the target. Three rows at places 2, 3, 4 span 2, so they lie together and need nothing
    // more; at 2, 3, 5 they span 3, and count * rows values are added. Places come from a binary
    // search, so the target's rows must ascend.
    const bool spread = rows <= place(from.back()) - place(from[source.first]);
    return {block, block + (spread ? count * rows : 0)};
}

} // namespace

extern "C" {

EXPORT void etep_vextral_(const int* n, const int* ndom, const int* lddist, const int* ddist, const int* xadj, const int* adjncy,
                          const int* perm, const int* invp, int* parent, int* ancestor, const int*, const int*)
{
    etee2_vextral_(n, ndom, lddist, ddist, xadj, adjncy, perm, invp, ancestor, parent, ancestor);
}

EXPORT void etdr_vextral_(const int* n, const int* ndom, const int* lddist, const int* ddist, const int* xadj, const int* adjncy,
                          const int* perm, const int* invp, int* parent, int* fson, int* brothr, int* ancestor, const int*, const int*)
{
    etee2_vextral_(n, ndom, lddist, ddist, xadj, adjncy, perm, invp, ancestor, parent, ancestor);
    if (*n > 0 && *parent >= 0) betee_vextral_(n, parent, fson, brothr);
}

// Counts the entries of the factor without forming it. For row i it climbs the elimination tree
// from each neighbour before i up to i or to a vertex already marked for i; every vertex passed is
// an entry of the row. Edges 1-2 and 1-3 in natural order give parents 2 and 3: row 2 passes 1,
// row 3 passes 1 and 2, hence rowcount 0 1 2, colcount 3 2 1 and 6 entries. parent must belong to
// the same matrix and ordering, or a climb could run past a root.
EXPORT void lnnt_vextral_(const int* n, const int* xadj, const int* adjncy, const int* perm, const int* invp, const int* parent,
                          std::int64_t* entries, int* rowcount, int* colcount, int* marker)
{
    *entries = *n;
    std::fill_n(rowcount, *n, 0);
    // Columns start at 1 for the diagonal, rows at 0: rowcount leaves the diagonal out, colcount
    // and entries include it.
    std::fill_n(colcount, *n, 1);
    std::fill_n(marker, *n, 0);
    for (int i = 1; i <= *n; ++i)
        for (int k = xadj[perm[i - 1] - 1]; k < xadj[perm[i - 1]]; ++k)
            for (int j = invp[adjncy[k - 1] - 1]; j < i && marker[j - 1] < i; j = parent[j - 1]) {
                // Rows are taken upwards from 1, so an older mark is smaller than i and marker
                // needs no clearing between rows.
                marker[j - 1] = i;
                ++rowcount[i - 1];
                ++colcount[j - 1];
                ++*entries;
            }
}

EXPORT void fndspa_vextral_(const int* parent, const int* colcount, std::int64_t* nsub, int* nsuper, int* snode, const int* maxsup,
                            int* maxsnd, const int* n, const int* ntrail)
{
    *nsuper = 0;
    succeeds([&] {
        vx::Analysis a;
        a.n = *n;
        a.plan.widest_supernode = *maxsup;
        a.plan.schur = *ntrail;
        find_supernodes(a, from_0<int>(parent, *n), {colcount, colcount + *n});
        vx::write_from_1(a.supernode_of, snode);
        *nsub = a.row_start.back();
        *maxsnd = a.longest_chain;
        *nsuper = a.supernodes();
    });
}

EXPORT void fndspb_vextral_(const int* nsuper, const int* snode, int* xsuper, const int* n)
{
    // Goes backwards so that the first column of a supernode is written last and stays: snode 1 1
    // 2 2 2 gives xsuper 1 3 6, the 6 being the closing entry set below.
    for (int j = *n; j >= 1; --j) xsuper[snode[j - 1] - 1] = j;
    xsuper[*nsuper] = *n + 1;
}

EXPORT void stree_vextral_(const int*, const int* nsuper, const int* xsuper, const int* snode, const int* parent, int* fson,
                           int* brothr, int* suptree)
{
    std::fill_n(fson, *nsuper, 0);
    int root = 0;
    for (int s = *nsuper; s >= 1; --s) {
        // xsuper[s] - 1 is the last column of supernode s; its parent column lies in the parent
        // supernode. A root has none and gets 0.
        const int up = parent[xsuper[s] - 2];
        suptree[s - 1] = up > 0 ? snode[up - 1] : 0;
        // Puts s at the head of its parent's list of children. As s falls, the lists come out
        // ascending; roots are chained by brothr in the same way.
        brothr[s - 1] = std::exchange(up > 0 ? fson[suptree[s - 1] - 1] : root, s);
    }
}

// Orders supernodes so that children come before parents; a leaf is stored as a negative number.
// suptree 3 3 0 gives -1 -2 3. nchild counts the children still to come and ends at 0 throughout.
EXPORT void sched_vextral_(const int* nsuper, const int* suptree, int* pnlsch, int* nchild)
{
    std::fill_n(nchild, *nsuper, 0);
    int ready = 0;
    for (int s = 1; s <= *nsuper; ++s) {
        if (suptree[s - 1] != 0) ++nchild[suptree[s - 1] - 1];
        // Children have smaller numbers than their parent, so the count of s is complete here.
        if (nchild[s - 1] == 0) pnlsch[ready++] = -s;
    }
    for (int k = 0; k < ready; ++k) {
        const int up = suptree[std::abs(pnlsch[k]) - 1];
        if (up != 0 && --nchild[up - 1] == 0) pnlsch[ready++] = up;
    }
}

EXPORT void fnpmod_vextral_(const int* nsuper, const int* xsuper, const int*, const int* snode, const std::int64_t* xlindx,
                            const int* lindx, int* nmod)
{
    succeeds([&] {
        const vx::Analysis a = structure_of(xsuper[*nsuper] - 1, *nsuper, xsuper, snode, xlindx, lindx);
        for (int s = 0; s < *nsuper; ++s) nmod[s] = int(a.sources_of(s).size());
    });
}

EXPORT void fntz_vextral_(const int* nsuper, const int* xsuper, const int* snode, const std::int64_t* xlindx, const int* lindx,
                          int* tmpsiz)
{
    *tmpsiz = 0;
    succeeds([&] {
        const vx::Analysis a = structure_of(xsuper[*nsuper] - 1, *nsuper, xsuper, snode, xlindx, lindx);
        std::int64_t space = 0;
        for_each_update(a, [&](int, const vx::Source& source, std::int64_t rows) {
            const std::int64_t count = source.count;
            // A trapezoid: the triangle above the diagonal is left out. 5 rows and 3 columns take
            // 15 - 3 = 12 values. rows is 64 bits wide in this visitor, which keeps the product
            // out of int.
            space = std::max(space, rows * count - (count - 1) * count / 2);
        });
        for (int s = 0; s < *nsuper; ++s) space = std::max(space, std::int64_t(a.below(s)) * a.width(s));
        *tmpsiz = shortened(space);
    });
}

EXPORT void flops_vextral_(const int* nsuper, const int* n, const void*, int* mxupd, int* tmpsiz, const std::int64_t* xlindx,
                           const int* lindx, const std::int64_t*, const void*, int*, const int*, int*, const int* snode,
                           const int* xsuper, int*, const int* isym, const int* ktype, double* gflop, const int* nschur)
{
    *mxupd = *tmpsiz = 0;
    *gflop = 0;
    succeeds([&] {
        vx::Analysis a = structure_of(*n, *nsuper, xsuper, snode, xlindx, lindx);
        a.plan.schur = *nschur;
        const bool complex = std::abs(*ktype) > 2 && *ktype != 11;
        a.plan.type = vx::MatrixType(*isym ? (complex ? 6 : -2) : (complex ? 13 : 11));
        count_operations(a);
        *gflop = a.operations / 1e9;
        UpdateSize largest{0, 0};
        for_each_update(a, [&](int target, const vx::Source& source, int rows) {
            if (a.is_schur(source.supernode)) return;
            const UpdateSize size = update_size(a, target, source, rows);
            largest = {std::max(largest.block, size.block), std::max(largest.space, size.space)};
        });
        for (int s = 0; s < *nsuper; ++s)
            if (!a.is_schur(s)) largest.space = std::max(largest.space, std::int64_t(a.below(s)) * a.width(s));
        if (*nsuper > 0) largest.space = std::max(largest.space, a.width(*nsuper - 1) * (a.width(*nsuper - 1) + std::int64_t(1)));
        *mxupd = shortened(largest.block);
        *tmpsiz = shortened(largest.space);
    });
}

EXPORT void connected_sets_fc_(const int* n, const int* ia, const int* ja, int* mark, int* queue, int* sets, int* sizes, int* starts,
                               int* largest, int* largest_size, int* largest_start, int* longest_row, int* status)
{
    // On entry sets is the room in sizes and starts, on return the number found, so it is read
    // before it is cleared. Sets beyond the room are still marked and counted, only not listed.
    const int capacity = *sets;
    *sets = *largest = *largest_size = *largest_start = *longest_row = *status = 0;
    if (*n < 1) return;
    std::fill_n(mark, *n, 0);
    for (int i = 0; i < *n; ++i) *longest_row = std::max(*longest_row, ia[i + 1] - ia[i]);

    int queued = 0;
    const auto reach = [&](int v) {
        // mark is 0 for unseen, -1 for queued and the number of the set afterwards. A vertex
        // enters the queue once, so n places suffice, and each set is a contiguous stretch of it.
        if (mark[v - 1] != 0) return;
        mark[v - 1] = -1;
        queue[queued++] = v;
    };
    for (int seed = 1; seed <= *n; ++seed) {
        const int start = queued;
        reach(seed);
        if (queued == start) continue;
        ++*sets;
        for (int k = start; k < queued; ++k) {
            mark[queue[k] - 1] = *sets;
            for (int e = ia[queue[k] - 1]; e < ia[queue[k]]; ++e) reach(ja[e - 1]);
        }
        if (*sets <= capacity) {
            sizes[*sets - 1] = queued - start;
            starts[*sets - 1] = start + 1;
        }
        if (queued - start > *largest_size) {
            *largest = *sets;
            *largest_size = queued - start;
            *largest_start = start + 1;
        }
    }
}

EXPORT void maxnorm_a_(const int* n, const void*, const int* ia, const int* ja, const double* a, double* norm)
{
    *norm = vx::largest_off_diagonal({vx::MatrixType::real_general, {*n, ia, ja, 1}, a});
}

EXPORT void c_maxnorm_a_(const int* n, const void*, const int* ia, const int* ja, const double* a, double* norm)
{
    *norm = vx::largest_off_diagonal({vx::MatrixType::complex_general, {*n, ia, ja, 1}, a});
}

EXPORT void kgiqsort_vextral_(const int* len, int* keys, int* companions, int* work1, int* work2)
{
    std::iota(work1, work1 + *len, 0);
    // Ties go by position, so equal keys keep their order: keys 3 1 3 with 7 8 9 become 1 3 3 with
    // 8 7 9.
    std::sort(work1, work1 + *len, [=](int x, int y) { return keys[x] != keys[y] ? keys[x] < keys[y] : x < y; });
    for (int* values : {keys, companions}) {
        std::transform(work1, work1 + *len, work2, [=](int from) { return values[from]; });
        std::copy_n(work2, *len, values);
    }
}

EXPORT void ipermuted_row_vextral_(const int* len, const int*, const int*, const int*, const int*, int* cols, int* nums, int* work1,
                                   int* work2, const int*)
{
    kgiqsort_vextral_(len, cols, nums, work1, work2);
}

EXPORT void kgjmerge_(const int* la, const int* lb, int* a, int* b, int* work, int* a_companions, int* b_companions,
                      int* companion_work)
{
    for (int i = 0, j = 0; i + j < *la + *lb;) {
        // On a tie a goes first. The tests of i and j come before the comparison, so neither list
        // is read past its end.
        const bool from_a = j == *lb || (i < *la && a[i] <= b[j]);
        work[i + j] = from_a ? a[i] : b[j];
        companion_work[i + j] = from_a ? a_companions[i] : b_companions[j];
        ++(from_a ? i : j);
    }
    std::copy_n(work, *la + *lb, a);
    std::copy_n(companion_work, *la + *lb, a_companions);
}

// Transposes values in place by swapping each entry above the diagonal with its mirror image. Rows
// are visited upwards, and next[c] moves along row c through its entries left of the diagonal, so
// the pattern must be symmetric and columns must ascend within rows. Entries on or below the
// diagonal are passed over, since a second swap would undo the first.
EXPORT void kgtransp_str_ia_vextral_(const int* n, const void*, const int* start, const int* columns, int* values, int* next)
{
    std::copy_n(start, *n, next);
    for (int i = 1; i <= *n; ++i)
        for (int k = start[i - 1]; k < start[i]; ++k)
            if (columns[k - 1] > i) std::swap(values[k - 1], values[next[columns[k - 1] - 1]++ - 1]);
}

} // extern "C"
