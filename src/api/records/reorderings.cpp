// Orderings of sparse matrices, on the records of C programs.

#include "api/records/reorderings.h"

#include <algorithm>
#include <numeric>

#include "api/export.h"
#include "api/records/records.h"
#include "base/error.h"
#include "base/log.h"
#include "base/timer.h"
#include "order/block_coupling.h"
#include "order/independent_set.h"
#include "order/level_structure.h"
#include "order/metis.h"
#include "order/ordering.h"
#include "sparse/adjacency.h"
#include "sparse/algebra.h"
#include "sparse/permutation.h"

using namespace vx;

namespace {

void require_fitting(const smat* A, const perm* p)
{
    DEMAND(p != nullptr, "perm != NULL");
    DEMAND(p->n == A->m, "perm->n == A->m");
}

/// The graph of A + Aᵀ; the log hears of it.
Pattern graph_of(const smat* A)
{
    REQUIRE(A->m == A->n);
    LOG_DEBUG("Building adjacency structure ...");
    Stopwatch watch;
    Pattern graph = adjacency(rows_of(*A));
    // Starts from one diagonal element for each row and takes one off for each that is stored: 4
    // rows with 3 of them leave 1. This only leads to a warning; the ordering goes on.
    int missing = int(A->m);
    for (unsigned i = 0; i < A->m; ++i)
        for (unsigned k = A->ia[i]; k < A->ia[i + 1]; ++k) missing -= A->ja[k] == i;
    if (missing > 0) log::warning("Matrix has %d missing diagonal elements.", missing);
    LOG_DEBUG("Building adjacency structure took %f secs.", watch.lap());
    return graph;
}

/// Row i goes to position p[i], those of one group in index order.
void sort_by_group(const std::vector<int>& group, std::span<unsigned> sizes, perm* p)
{
    // A counting sort. The groups {1, 0, 1} give sizes {1, 2}, first positions {0, 1} and p = {1,
    // 0, 2}. Every group must be below sizes.size(), and what sizes held before is lost.
    std::ranges::fill(sizes, 0u);
    for (const int g : group) ++sizes[g];
    std::vector<unsigned> next(sizes.size());
    std::exclusive_scan(sizes.begin(), sizes.end(), next.begin(), 0u);
    for (std::size_t i = 0; i < group.size(); ++i) p->p[i] = int(next[group[i]]++);
}

/// find(A) gives each variable its new block.
template <class Find>
void regroup(const smat* A, unsigned nblocks, const unsigned* sizes, unsigned** new_sizes, perm* p, Find&& find)
{
    // The old sizes must cover all variables exactly. The sum runs in std::size_t, so large sizes
    // don't wrap around at 32 bits.
    DEMAND(std::accumulate(sizes, sizes + nblocks, std::size_t(0)) == A->n, "out_ind == A->n");
    or_end([&] {
        // Held here until the end: *new_sizes changes only after all else has worked, and from
        // then on the caller owns the array.
        auto result = allocated<unsigned>(nblocks);
        with_values(A->is_complex, [&]<class T>() { sort_by_group(find(entries<T>(*A)), {result.get(), nblocks}, p); });
        for (unsigned b = 0; b < nblocks; ++b) log::status("block %d: %d", int(b), int(result.get()[b]));
        *new_sizes = result.release();
    });
}

unsigned write(const Split& split, perm* p)
{
    std::ranges::copy(split.position, p->p);
    return unsigned(split.first);
}

/// The unknowns come node by node, neq each; unknown(e) tells which one goes to group e.
template <class Unknown> void group_equations(unsigned n, unsigned neq, perm* p, Unknown&& unknown)
{
    const unsigned nodes = neq > 0 ? n / neq : 0;
    // Rows behind the last complete node keep their places: for n = 7 and neq = 2, row 6 stays at
    // 6. With neq = 0 all rows do.
    std::iota(p->p, p->p + n, 0);
    // For n = 6 and neq = 2 there are 3 nodes, and with unknown(e) = e, p becomes {0, 3, 1, 4, 2,
    // 5}. p is a permutation only if unknown() takes each value below neq once.
    for (unsigned b = 0; b < nodes; ++b)
        for (unsigned e = 0; e < neq; ++e) p->p[b * neq + unknown(e)] = int(b + e * nodes);
}

[[noreturn]] void end_as_unavailable(const char* message)
{
    log::error("%s", message);
    std::exit(1);
}

} // namespace

void vx::reorder_by_dissection(smat* A, perm* p)
{
    LOG_DEBUG("METIS Nested Dissection reordering ...");
    require_fitting(A, p);
    or_end_unordered([&] {
        const Pattern graph = graph_of(A);
        // A row of the graph longer than a tenth of m switches this option on: for m = 1000, a
        // length of 101 gives 200, which the log shows as 20.0.
        const int dense = longest_row(graph) > 0.1 * A->m ? 200 : 0;
        LOG_DEBUG("Calling METIS (libvextral, %.1f*afg) ...", 0.1 * dense);
        Stopwatch watch;
        invert(order(graph, {}, {Plan::Method::dissection, false, 1, 1, {1, 3, 1, 2, 0, 1, dense, 1}}).perm, p->p);
        log::status("METIS reordering took %f secs.", watch.lap());
    });
}

void vx::reorder_by_levels(smat* A, perm* p)
{
    LOG_DEBUG("Reverse Cuthill-Mckee reordering ...");
    Stopwatch watch;
    require_fitting(A, p);
    or_end_unordered([&] {
        const Pattern graph = graph_of(A);
        std::vector<int> order(A->m), open(A->m), level_start(A->m + 1);
        reverse_cuthill_mckee(graph, order.data(), open.data(), level_start.data());
        invert(order, p->p);
    });
    log::status("RCM reordering took %f secs.", watch.lap());
}

extern "C" {

// Gives the graph of A + Aᵀ as row starts and sorted neighbours, and returns the length of its
// longest row. *xadj and *adjncy must be set before the call: NULL asks for a new array, which
// then belongs to the caller; anything else must have room for m + 1 starts or for all neighbours.
EXPORT int smat_build_adjacency(smat* A, int** xadj, int** adjncy)
{
    int most = 0;
    or_end_unordered([&] {
        Pattern graph = graph_of(A);
        for (int v = 0; v < graph.n; ++v)
            std::sort(graph.index.begin() + graph.start[v], graph.index.begin() + graph.start[v + 1]);
        auto start = *xadj ? nullptr : allocated<int>(graph.start.size());
        auto neighbours = *adjncy ? nullptr : allocated<int>(graph.index.size());
        if (start) *xadj = start.release();
        if (neighbours) *adjncy = neighbours.release();
        std::ranges::copy(graph.start, *xadj);
        std::ranges::copy(graph.index, *adjncy);
        most = longest_row(graph);
    });
    return most;
}

EXPORT void smat_reordering_metis(smat* A, perm* p) { reorder_by_dissection(A, p); }
EXPORT void smat_reordering_rcm(smat* A, perm* p) { reorder_by_levels(A, p); }

// Sorts the rows by the part that partition() finds for them. p lists the rows part by part, and
// those of part k are p[part_ptr[k]] up to p[part_ptr[k + 1] - 1], so part_ptr needs nparts + 1
// elements.
EXPORT void smat_reordering_metis_PartGraphKway(smat* A, perm* p, int nparts, int* part_ptr)
{
    LOG_DEBUG("METIS PartGraphKway reordering ...");
    require_fitting(A, p);
    or_end_unordered([&] {
        const Pattern graph = graph_of(A);
        LOG_DEBUG("Calling METIS PartGraphKway (libvextral, %.1f*afg) ...", 0.0);
        Stopwatch watch;
        const Partition found = partition(graph, nparts);
        log::status("METIS PartGraphKway edge cut %d edgecut", found.cut);
        std::vector<unsigned> sizes(std::max(nparts, 1));
        std::vector<int> vertex(A->m);
        // Borrows the vector's memory so that sort_by_group() can write the position of each row
        // there.
        perm position{A->m, vertex.data()};
        sort_by_group(found.part, sizes, &position);
        // For parts {1, 1, 0} the positions are {1, 2, 0}; inverted they are {2, 0, 1}, the rows
        // in order of their parts.
        invert(vertex, p->p);
        part_ptr[0] = 0;
        for (int k = 0; k < nparts; ++k) part_ptr[k + 1] = part_ptr[k] + int(sizes[k]);
        log::status("METIS PartGraphKway reordering took %f secs.", watch.lap());
    });
}

// ddist->n goes in as the room for numbers, two for each domain, and comes out as how many were
// written.
EXPORT void smat_reordering_metis_ddist(smat* A, perm* p, perm* ddist)
{
    LOG_DEBUG("METIS Nested Dissection reordering ...");
    require_fitting(A, p);
    DEMAND(ddist != nullptr, "ddist != NULL");
    DEMAND((ddist->n & 1) == 0, "(ddist->n & 1) == 0");
    or_end_unordered([&] {
        const Pattern graph = graph_of(A);
        LOG_DEBUG("Calling METIS (ddist) ...");
        Stopwatch watch;
        // Room for 10 numbers allows 5 domains; above 256 the limit of 128 holds.
        const int wanted = int(std::min(ddist->n / 2, 128u));
        const Ordering found = order(graph, {}, {Plan::Method::dissection, true, wanted, allowed_threads(), {}});
        invert(found.perm, p->p);
        ddist->n = wanted > 0 ? unsigned(2 * found.domains.size()) : 0;
        // Even places get the first and odd places the last of a domain, so domain 1 is in places
        // 2 and 3.
        for (unsigned d = 0; d < ddist->n; ++d) ddist->p[d] = d % 2 ? found.domains[d / 2].last : found.domains[d / 2].first;
        log::status("METIS (ddist) reordering took %f secs.", watch.lap());
    });
}

EXPORT void smat_reordering_amd(smat* A, perm* p)
{
    LOG_DEBUG("AMDVEXTRAL reordering ...");
    Stopwatch watch;
    require_fitting(A, p);
    try {
        // The pattern is checked before adjacency() walks through it. Here both kinds of failure
        // end in abort(), not in the exit code 7 of or_end().
        check_pattern(rows_of(*A), false);
        invert(order(adjacency(rows_of(*A)), {}, {Plan::Method::amd}).perm, p->p);
    } catch (const Failure&) {
        log::error("Input parameters to AMDVEXTRAL are invalid.");
        std::abort();
    } catch (const std::bad_alloc&) {
        log::error("AMDVEXTRAL is out of memory.");
        std::abort();
    }
    log::status("AMDVEXTRAL reordering took %f secs.", watch.lap());
}

EXPORT int smat_reordering_identity(smat* A, perm* p)
{
    DEMAND(p, "perm");
    DEMAND(A->m == p->n, "A->m == perm->n");
    LOG_DEBUG("Returning IDENTITY reordering ...");
    std::iota(p->p, p->p + p->n, 0);
    return 1;
}

EXPORT unsigned smat_reordering_indset_greedy(smat* A, perm* p)
{
    DEMAND(p, "perm");
    DEMAND(A->m == p->n, "A->m == perm->n");
    REQUIRE(A->m == A->n);
    // Returns the rest of m, while smat_reordering_block_indset returns the number from write()
    // itself: for m = 10 and a number of 4 this gives 6.
    return A->m - or_end([&] { return write(independent_set(rows_of(*A)), p); });
}

EXPORT void smat_reordering_indset_decreasing(smat* A, perm* p)
{
    DEMAND(p, "perm");
    DEMAND(A->m == p->n, "A->m == perm->n");
    REQUIRE(A->m == A->n);
    or_end_unordered([&] {
        const Pattern graph = adjacency(rows_of(*A));
        std::vector<int> order = identity(A->m);
        // Rows with the most neighbours come first, and the stable sort keeps index order among
        // equals: degrees {1, 3, 3} give the order {1, 2, 0}.
        std::ranges::stable_sort(order, std::greater(), [&](int i) { return graph.start[i + 1] - graph.start[i]; });
        write(independent_set(graph, order), p);
    });
}

EXPORT unsigned smat_reordering_block_indset(smat* A, perm* p, unsigned bsize)
{
    DEMAND(p, "perm");
    DEMAND(A->m == p->n, "A->m == perm->n");
    REQUIRE(A->m == A->n);
    // The limit keeps the conversion to int from turning a huge bsize negative.
    const unsigned first = or_end([&] { return write(independent_blocks(rows_of(*A), int(std::min(bsize, A->m))), p); });
    LOG_DEBUG("fine_size: %d", int(first));
    return first;
}

EXPORT void smat_reordering_equations(smat* A, perm* p, unsigned neq)
{
    group_equations(A->m, neq, p, [](unsigned e) { return e; });
}

EXPORT void smat_reordering_equations_expl(smat* A, perm* p, unsigned neq, const unsigned* order)
{
    // order must hold each of 0 .. neq-1 once. With {1, 0} and n = 4, p becomes {2, 0, 3, 1}.
    group_equations(A->m, neq, p, [=](unsigned e) { return order[e]; });
}

EXPORT void smat_reordering_block_coupling(smat* A, unsigned nblocks, const unsigned* sizes, unsigned** new_sizes, perm* p,
                                           double tol)
{
    DEMAND(p, "perm");
    DEMAND(p->n == A->n, "perm->n == A->n");
    LOG_DEBUG("Block coupling reordering ...");
    regroup(A, nblocks, sizes, new_sizes, p, [=](const auto& matrix) { return strongly_coupled(matrix, {sizes, nblocks}, tol); });
}

EXPORT void smat_reordering_blocknorm_coupling(smat* A, unsigned nblocks, const unsigned* sizes, unsigned** new_sizes, perm* p,
                                               double tol1, double tol2, double w)
{
    DEMAND(nblocks == 3, "num_blocks == 3");
    regroup(A, nblocks, sizes, new_sizes, p,
            [=](const auto& matrix) { return coupled_by_norm(matrix, {sizes, nblocks}, {tol1, tol2, w}); });
}

// What there is no algorithm for.

EXPORT void smat_reordering_metis_partinf() { end_as_unavailable("metis_partinf not available."); }
EXPORT void smat_reordering_metis_partinf2() { end_as_unavailable("metis_partinf2 not available."); }
// Unlike the two above, this one and the next only log and return, so the caller goes on without
// an ordering.
EXPORT void smat_unsym_reordering_mc64() { log::error("MC64 reordering not available!"); }
EXPORT void smat_reordering_mc13() { log::error("MC13 reordering not available!"); }

} // extern "C"
