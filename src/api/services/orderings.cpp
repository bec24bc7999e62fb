// Fill-reducing orderings of symmetric graphs on the arrays that callers of METIS and AMD know. Most are numbered from 0 or 1, as
// numflag says.

#include <algorithm>
#include <cstdint>
#include <limits>
#include <numeric>
#include <span>
#include <vector>

#include <amd.h>
#include <metis.h>

#include "api/domains.h"
#include "api/export.h"
#include "api/services/succeeds.h"
#include "base/error.h"
#include "base/threads.h"
#include "order/decomposition.h"
#include "order/metis.h"
#include "order/minimum_degree.h"
#include "order/reduce.h"
#include "sparse/adjacency.h"
#include "sparse/arrange.h"
#include "vextral_services.h"

using vx::Ordering, vx::Pattern, vx::Range, vx::Rows;
using vx::choose_domains, vx::domains_to_find, vx::room_for, vx::succeeds;

namespace {

// Places in the options array: the words behind the first count only if that one is not 0.
enum Option { use = 0, flags = 5 };                         // of METIS 4
// A bit within options[flags].
constexpr int by_component = 2;                             // flag

// The check comes first because adjacency follows the subscripts it is given. Callers run this
// where exceptions are caught.
Pattern checked(const Rows& rows)
{
    check_pattern(rows, false);
    return adjacency(rows);
}

/// METIS writes to places that do not exist when an edge is missing at one of its ends or weighs something else there.
void check_edges(const Rows& graph, const int* weight)
{
    // Transposing twice restores the graph with sorted neighbours. It can then be compared with
    // the single transpose whatever order the caller's lists had; both are equal exactly when each
    // edge stands at both ends.
    const vx::Arranged columns = transpose(graph, graph.n), rows = transpose(columns, graph.n);
    // Both chains of source lead back to the caller's entries: the first to the edge as seen from
    // one end, the second to the same edge from the other end. Without weights the pattern alone
    // decides.
    const auto same_weight = [&](std::size_t k) { return weight[columns.source[k]] == weight[columns.source[rows.source[k]]]; };
    bool symmetric = columns.start == rows.start && columns.column == rows.column;
    for (std::size_t k = 0; weight && symmetric && k < rows.source.size(); ++k) symmetric = same_weight(k);
    if (!symmetric) throw vx::Failure(vx::ErrorClass::ordering, 0, "the graph is not symmetric");
}

/// What is done with small parts, and how equal both sides of a separator are.
struct Details {
    // The values used where the caller has no arguments for them.
    int small_part_order = 1, mmd_switch = 200;
    float imbalance = 1.1f;
};

// The common path of the METIS 4 services. It throws on bad input or failure, so callers wrap it
// in succeeds.
Ordering dissect(const Rows& rows, const int* options, int domains, bool parallel = false, const Details& details = {})
{
    // The imbalance is held between 1 and 1.9: 0.5 becomes 1 and 2.5 becomes 1.9. Without parallel
    // a single thread is used.
    vx::OrderingOptions wanted{.parallel = parallel, .domains = domains, .threads = parallel ? vx::allowed_threads() : 1,
                               .imbalance = std::max(1.f, std::min(1.9f, details.imbalance)), .small_part = details.mmd_switch,
                               .small_by_levels = details.small_part_order == 0};
    // Copies as many words as the METIS options have here, so the caller's array must be at least
    // that long even when its first word is 0.
    std::copy_n(options, wanted.metis.size(), wanted.metis.begin());
    Ordering result = order(checked(rows), {}, wanted);
    // An ordering by components offers no tree of parts to the callers, so one range over all
    // vertices replaces it.
    if (options[use] != 0 && options[flags] & by_component) result.parts = {{0, rows.n - 1}};
    return result;
}

// The two arrays are inverse to each other: perm gives the vertex at a place, iperm the place of a
// vertex. Order 2, 0, 1 with base 1 writes perm = 3, 1, 2 and iperm = 2, 3, 1.
void write_order(const std::vector<int>& order, int base, int* perm, int* iperm)
{
    for (int k = 0; k < int(order.size()); ++k) {
        perm[k] = order[k] + base;
        iperm[order[k]] = k + base;
    }
}

/// Fills room for so many pairs; what is left of it becomes -1.
void write_domains(const std::vector<Range>& domains, int room, int base, int* ranges, int* ndom)
{
    // The caller's array must hold 2 * room words, and there must be no more domains than room.
    // Room for 4 with domains 0 to 2 and 3 to 5 and base 1 gives 1, 3, 4, 6 and then four times
    // -1.
    std::fill_n(ranges, 2 * room, -1);
    for (const Range& domain : domains) {
        *ranges++ = domain.first + base;
        *ranges++ = domain.last + base;
    }
    *ndom = int(domains.size());
}

void keep_order(int n, int base, int* perm, int* iperm)
{
    // Input that failed a check may have a negative n, which must not reach iota.
    n = std::max(n, 0);
    std::iota(perm, perm + n, base);
    std::iota(iperm, iperm + n, base);
}

/// Where no argument could tell of a failure the vertices keep their order, which is a valid one. Returns all parts.
std::vector<Range> dissect_or_keep(const Rows& rows, const int* options, int domains, int* perm, int* iperm, const Details& details = {})
{
    Ordering found;
    // The arrays are written after the dissection is complete, so a failure can't leave half an
    // order. The parts are then empty, by which a caller can tell.
    if (succeeds([&] { found = dissect(rows, options, domains, false, details); })) write_order(found.perm, rows.base, perm, iperm);
    else keep_order(rows.n, rows.base, perm, iperm);
    // A member isn't moved by a plain return, so without std::move the vector would be copied.
    return std::move(found.parts);
}

/// Returns how many subscripts a factor would have.
int order_by_degree(const Rows& graph, const vx::MinimumDegreeRules& rules, int* perm, int* iperm)
{
    vx::MinimumDegreeOrder found;
    if (succeeds([&] { found = minimum_degree(graph, rules); })) write_order(found.perm, graph.base, perm, iperm);
    else keep_order(graph.n, graph.base, perm, iperm);
    return int(found.subscripts);
}

} // namespace

extern "C" {

// Besides the order this reports domains for independent work and marks the vertices outside them.
// status is 0 on success and 1 on failure, and ndom stays 0 if the failure comes before the
// domains are written.
EXPORT void METIS41VEXTRAL_NodeND_vextral_sep(const int* nvtxs, const int* xadj, const int* adjncy, const int* numflag,
                                              const int* options, int* perm, int* iperm, int* nparts, int* domain_ranges,
                                              int* ndom, int* status, int* marklevels, int* isep)
{
    *ndom = 0;
    *status = !succeeds([&] {
        // Room is taken from the caller's nparts before nparts is handed to the choice of domains,
        // so it agrees with the array that the caller sized.
        const int base = *numflag, n = *nvtxs, room = room_for(*nparts);
        const Ordering found = dissect({n, xadj, adjncy, base}, options, domains_to_find(*nparts, *marklevels));
        const vx::Domains domains = choose_domains(found, *nparts, *marklevels);
        write_domains(domains.ranges, room, base, domain_ranges, ndom);
        write_order(found.perm, base, perm, iperm);
        for (int k = 0; k < n; ++k) {
            const int v = found.perm[k];
            // isep is indexed by vertex and gets the mark with its sign changed. It comes before
            // the test below, so it is filled for base 0 as well.
            if (isep) isep[v] = -domains.marked[k];
            // Marks are shown by negative numbers, which needs base 1: with base 0 the number 0
            // has no negative. A marked vertex 5 at place 3 makes perm[2] = -5 and iperm[4] = -3,
            // so readers must take absolute values.
            if (!domains.marked[k] || base == 0) continue;
            perm[k] = -perm[k];
            iperm[v] = -iperm[v];
        }
    });
}

EXPORT void METIS41VEXTRAL_NodeND_vextral(const int* nvtxs, const int* xadj, const int* adjncy, const int* numflag,
                                          const int* options, int* perm, int* iperm, int* nparts, int* domain_ranges, int* ndom,
                                          int* status, int* marklevels)
{
    METIS41VEXTRAL_NodeND_vextral_sep(nvtxs, xadj, adjncy, numflag, options, perm, iperm, nparts, domain_ranges, ndom, status,
                                      marklevels, nullptr);
}

EXPORT void METIS41PARALLELVEXTRAL_NodeND_vextral_ord(const int* nvtxs, const int* xadj, const int* adjncy, const int* numflag,
                                                      const int* options, int* perm, int* iperm, const int* nparts,
                                                      int* domain_ranges, int* ndom, const int* small_part_order,
                                                      const int* mmd_switch, int* error, const float* imbalance)
{
    *ndom = 0;
    *error = !succeeds([&] {
        // The number of parts is capped at 128, and the ranges are filled for that room only: a
        // larger nparts leaves the rest of domain_ranges unwritten.
        const int room = room_for(std::min(*nparts, 128));
        const Ordering found = dissect({*nvtxs, xadj, adjncy, *numflag}, options, room, true, {*small_part_order, *mmd_switch, *imbalance});
        // Only the leaves of the tree are domains; the separators above them aren't reported.
        write_domains(vx::leaves(found.parts), room, *numflag, domain_ranges, ndom);
        write_order(found.perm, *numflag, perm, iperm);
    });
}

EXPORT void METIS41PARALLELVEXTRAL_NodeND_vextral(const int* nvtxs, const int* xadj, const int* adjncy, const int* numflag,
                                                  const int* options, int* perm, int* iperm, const int* nparts,
                                                  int* domain_ranges, int* ndom, int* error)
{
    // Passed by address below, so it has to live until the call returns.
    const Details usual;
    METIS41PARALLELVEXTRAL_NodeND_vextral_ord(nvtxs, xadj, adjncy, numflag, options, perm, iperm, nparts, domain_ranges, ndom,
                                              &usual.small_part_order, &usual.mmd_switch, error, &usual.imbalance);
}

EXPORT int METIS51VEXTRAL_NodeND_vextral(const int* nvtxs, const int* xadj, const int* adjncy, const int*, const int* options,
                                         int* perm, int* iperm, const int* nparts, int* domain_ranges, int* ndom, int*, int* flag)
{
    *ndom = 0;
    try {
        // The base comes from the options and not from the unnamed argument. The default of -1
        // counts as 0.
        const int base = options[METIS_OPTION_NUMBERING] == 1, room = room_for(*nparts);
        // An ordering by components is asked for as one part, and no domains are reported for it,
        // so ndom is 0 and the ranges are all -1.
        const bool whole = options[METIS_OPTION_CCORDER] == 1;
        vx::MetisOptions tuned;
        std::copy_n(options, tuned.size(), tuned.begin());
        // METIS gives this factor in tenths: 60 means that vertices with more than 6 times the
        // average degree are put aside. The graph is reduced first, and the lambda dissects what
        // remains, with weights for what was merged.
        const Ordering found = order_reduced(checked({*nvtxs, xadj, adjncy, base}), {}, 0.1 * options[METIS_OPTION_PFACTOR],
                                             [&](const Pattern& rest, std::span<const int> weights, bool merged) {
                                                 return dissect_with_metis(rest, weights, whole ? 1 : room, tuned, merged);
                                             });
        write_domains(whole ? std::vector<Range>{} : found.domains, room, base, domain_ranges, ndom);
        write_order(found.perm, base, perm, iperm);
        *flag = 1;
        return METIS_OK;
    } catch (const std::bad_alloc&) {
        return METIS_ERROR_MEMORY;
    } catch (const vx::Failure& failure) {
        // A failed ordering carries the code of METIS in its detail, which is passed on; other
        // failures count as bad input. flag is written on success only, so on failure the return
        // value has to be read.
        return failure.kind == vx::ErrorClass::ordering ? failure.detail : METIS_ERROR_INPUT;
    } catch (...) {
        return METIS_ERROR;
    }
}

EXPORT void METIS41VEXTRAL_NodeND(const int* nvtxs, const int* xadj, const int* adjncy, const int* numflag, const int* options,
                                  int* perm, int* iperm)
{
    // There is no way to report an error here, and the parts are dropped.
    dissect_or_keep({*nvtxs, xadj, adjncy, *numflag}, options, 1, perm, iperm);
}

EXPORT void METIS41VEXTRAL_NodeND_partinf2(const int* nvtxs, const int* xadj, const int* adjncy, const int* numflag,
                                           const int* options, int* perm, int* iperm, int* partinf, int levels)
{
    // Nodes of a complete binary tree with `levels` levels below the root: 2 levels give 7 nodes,
    // so partinf needs 28 words.
    const int count = (2 << levels) - 1;
    std::fill_n(partinf, 4 * count, -1);
    // One domain more than nodes, 8 for 2 levels, splits one level deeper than the table, so its
    // last row can have children too. After a failure there are no parts and the table stays at
    // -1.
    const std::vector<Range> parts = dissect_or_keep({*nvtxs, xadj, adjncy, *numflag}, options, count + 1, perm, iperm);
    // A part may be beyond the list or empty, with its first place behind its last; neither
    // counts.
    const auto there = [&](int k) { return k < int(parts.size()) && parts[k].first <= parts[k].last; };
    for (int k = 0; k < count; ++k, partinf += 4) {
        const int left = 2 * k + 1, right = left + 1;
        if (!there(left) && !there(right)) continue;
        // The separator begins right behind the last child that is there. For a node from 0 to 9
        // with children 0 to 3 and 4 to 7 the four words are 0, 4, 8, 9. If the right child is
        // missing and the left is 0 to 7, they are 0, 8, 8, 9. These places count from 0 whatever
        // numflag is.
        const int separator = parts[there(right) ? right : left].last + 1;
        const int part[] = {parts[k].first, there(right) ? parts[right].first : separator, separator, parts[k].last};
        std::ranges::copy(part, partinf);
    }
}

EXPORT int METIS51VEXTRAL_SetDefaultOptions(int* options)
{
    // -1 asks METIS for its default in each option.
    std::fill_n(options, METIS_NOPTIONS, -1);
    return METIS_OK;
}

EXPORT void METIS41VEXTRAL_PartGraphKway(const int* nvtxs, const int* xadj, const int* adjncy, const int* vwgt, const int* adjwgt,
                                         const int* wgtflag, const int* numflag, const int* nparts, const int*, int* edgecut,
                                         int* part)
{
    // A valid answer is ready before anything can fail: all vertices in the first part, with an
    // edge cut of -1 as the sign of failure.
    std::fill_n(part, std::max(*nvtxs, 0), *numflag);
    *edgecut = -1;
    succeeds([&] {
        const Rows graph{*nvtxs, xadj, adjncy, *numflag};
        // wgtflag is a set of bits: 1 for edge weights, 2 for vertex weights, 3 for both. Arrays
        // whose bit is missing are ignored and may be null.
        const int* const edge_weight = *wgtflag & 1 ? adjwgt : nullptr;
        // Subscripts are checked before check_edges, which follows them when it transposes.
        check_pattern(graph, false);
        check_edges(graph, edge_weight);
        const vx::Partition found = vx::partition(graph, *nparts, *wgtflag & 2 ? vwgt : nullptr, edge_weight);
        std::ranges::transform(found.part, part, [&](int p) { return p + *numflag; });
        *edgecut = found.cut;
    });
}

EXPORT void METIS41VEXTRAL_ddecomp_(const int* n, const int* xadj, const int* adjncy, const int* nparts, int* perm, int* invp,
                                    int* offsets, int* cut)
{
    vx::Decomposition found;
    if (!succeeds([&] { found = vx::decompose(checked({*n, xadj, adjncy, 0}), *nparts); })) {
        // offsets has one entry more than there are parts. With zeros in it each part is empty,
        // which fits the cut of -1 below.
        std::fill_n(offsets, *nparts + 1, 0);
        keep_order(*n, 0, perm, invp);
        *cut = -1;
        return;
    }
    write_order(found.perm, 0, perm, invp);
    std::ranges::copy(found.first, offsets);
    *cut = found.cut;
}

EXPORT void gepmmd_vextral_(const int* n, const int*, const int*, const int*, const int* xadj, const int* adjncy, const int*,
                            const int* delta, int* invp, int* perm, int*, int*, int*, int*, int*, int*, int*, const int*,
                            const int*, int*)
{
    // invp stands before perm in this interface, but the helper takes perm first. The subscript
    // count has no argument to go to and is dropped.
    order_by_degree({*n, xadj, adjncy, 1}, {.tolerance = *delta}, perm, invp);
}

EXPORT void METIS41PARALLELVEXTRAL_genmmd(int n, const int* xadj, const int* adjncy, int* invp, int* perm, int delta, int*, int*,
                                          int*, int*, int, int* ncsub)
{
    *ncsub = order_by_degree({n, xadj, adjncy, 1}, {.tolerance = delta, .tips_first = true}, perm, invp);
}

EXPORT void pmmd_vextral_(const int* n, const int*, const int*, const int* xadj, const int* adjncy, int* invp, int* perm,
                          const int* delta, int*, int*, int*, int*, const int*, int* nofsub)
{
    *nofsub = order_by_degree({*n, xadj, adjncy, 1}, {.tolerance = *delta}, perm, invp);
}

EXPORT void ixddecomp_(const int* parts, const int* n, int* nint, const int* xadj, const int* adjncy, int* perm, int* invp, int*, int* cut)
{
    *nint = 0;
    // One part needs no separator. nint is 0, while perm, invp and cut keep what they had, so
    // callers can't rely on them.
    if (*parts <= 1) return;
    vx::Decomposition found;
    if (!succeeds([&] { found = vx::decompose(checked({*n, xadj, adjncy, 1}), *parts); })) {
        keep_order(*n, 1, perm, invp);
        *cut = -1;
        return;
    }
    // The last entry of found.first is where the separator begins. With n = 10 and a separator
    // from place 8, nint is 10 - 8 + 2 = 4; for small graphs it is limited to n.
    write_order(found.perm, 1, perm, invp);
    *nint = std::min(*n - found.first.back() + 2, *n);          // two more than separate the parts
    *cut = found.cut;
}

// Orders by minimum degree around the last nint vertices of perm, which must be valid numbers from
// 1 on entry, as ixddecomp_ leaves them.
EXPORT void cmd_vextral_(const int* n, const int* xadj, const int* adjncy, int* invp, int* perm, const int* delta, int*, int*, int*, int*,
                         const int*, int* nofsub, int* nint, int* marks, const int* isepmd)
{
    const Rows graph{*n, xadj, adjncy, 1};
    // nint is limited to 0 to n, since it decides which places of perm are read. For n = 10 and
    // nint = 4 the first 6 places are free and places 7 to 10 are held.
    const int free = *n - std::clamp(*nint, 0, std::max(*n, 0));
    std::fill_n(marks, std::max(*n, 0), 0);
    // A held vertex is marked with its place from 1, so 0 can mean free.
    for (int k = free + 1; k <= *n; ++k) marks[perm[k - 1] - 1] = k;
    const bool done = succeeds([&] {
        std::vector<char> held(*n);
        std::transform(marks, marks + *n, held.begin(), [](int mark) { return mark != 0; });
        // With isepmd = 0 the held vertices are left out of the new order and appended below in
        // their old one. Otherwise minimum_degree places them as well.
        vx::MinimumDegreeOrder found = minimum_degree(graph, {.tolerance = *delta, .without_last = *isepmd == 0}, {}, held);
        if (*isepmd == 0)
            for (int k = free + 1; k <= *n; ++k) found.perm.push_back(perm[k - 1] - 1);
        // perm is both input and output: the held vertices were read from it above, so it may be
        // overwritten only now.
        write_order(found.perm, 1, perm, invp);
        *nofsub = int(found.subscripts);
    });
    // After a failure the vertices keep their natural order, and nofsub is not written.
    if (!done) keep_order(*n, 1, perm, invp);
    // The held vertices have been ordered anew, so the old places in marks no longer hold. The
    // caller is told that there is no separator.
    if (*isepmd != 0) {
        *nint = 0;
        std::fill_n(marks, std::max(*n, 0), 0);
    }
}

EXPORT void gepcmd_vextral_(const int* n, const int*, const int* nthrd, const int*, const int*, const int* xadj, const int* adjncy,
                            const int* maxint, const int* delta, int* invp, int* perm, int* marks, int* w2, int* w3, int* w4, int* w5,
                            int*, int*, const int* isepmd, int* nint, int*)
{
    int cut = 0, subscripts = 0;
    // The number of threads serves as the number of parts. This call sets nint and the end of
    // perm, which the next one reads, so the order is fixed. With one thread, or after a failure,
    // nint is 0 and cmd_vextral_ orders the whole graph freely.
    ixddecomp_(nthrd, n, nint, xadj, adjncy, perm, invp, nullptr, &cut);
    cmd_vextral_(n, xadj, adjncy, invp, perm, delta, w2, w3, w4, w5, maxint, &subscripts, nint, marks, isepmd);
}

EXPORT void METIS41PARALLELVEXTRAL_NodeND_ord(const int* nvtxs, const int* xadj, const int* adjncy, const int* numflag, const int* options,
                                              int* perm, int* iperm, int small_part_order, int mmd_switch, float imbalance)
{
    dissect_or_keep({*nvtxs, xadj, adjncy, *numflag}, options, 1, perm, iperm, {small_part_order, mmd_switch, imbalance});
}

// Reverse Cuthill-McKee on arrays from 0. perm is filled from its end to its start and serves as
// the queue of the breadth-first search too, so no reversal is needed. A path 0-1-2 starts at 0
// and gives 2, 1, 0.
EXPORT void metis_rcm_impl(int n, const int* xadj, const int* adjncy, int* perm)
{
    const auto degree = [&](int v) { return xadj[v + 1] - xadj[v]; };
    int free = n;
    const bool done = succeeds([&] {
        std::vector<int> next;
        std::vector<char> reached(std::max(n, 0));
        const auto place = [&](int v) { reached[v] = true, perm[--free] = v; };
        int root = -1, lowest = 0;                      // what begins the first component and, when it is reached, the others
        // Isolated vertices go straight to the end of perm. Of the others the one of lowest degree
        // becomes the root, the first if several are equal.
        for (int v = 0; v < n; ++v) {
            if (degree(v) == 0) place(v);
            else if (root == -1 || degree(v) < degree(root)) root = v;
        }
        // Starts behind the isolated vertices, which have no neighbours to visit. When `at` meets
        // free, the queue is empty and the component is done. As free > 0 then means that an
        // unreached vertex exists, the search for a root below ends within the graph.
        for (int at = free; free > 0;) {                // the next vertex whose neighbours follow stands at at-1
            if (at == free) {
                while (reached[root]) root = lowest++;
                place(root);
            }
            const int v = perm[--at];
            next.clear();
            // Neighbours are marked as soon as they are collected, so an edge listed twice can't
            // place a vertex twice.
            for (int k = xadj[v]; k < xadj[v + 1]; ++k)
                if (!reached[adjncy[k]]) reached[adjncy[k]] = true, next.push_back(adjncy[k]);
            // Lower degrees come first. The stable sort keeps equal ones in the order of the
            // lists, so the result doesn't depend on the library.
            std::ranges::stable_sort(next, {}, degree);
            for (const int u : next) place(u);
        }
    });
    // The lambda may have stopped with perm partly filled, so the identity replaces it as a whole.
    if (!done) std::iota(perm, perm + std::max(n, 0), 0);
}

EXPORT void amdvextral_defaults_(double* control) { amd_defaults(control); }

EXPORT int amdvextral_order_(const int* n, const int* Ap, const int* Ai, int* P, double* control, double* info)
{
    // The arrays count from 0, as AMD requires, and its status is returned unchanged.
    return amd_order(*n, Ap, Ai, P, control, info);
}

/// The dissections above for callers with 64-bit integers.
EXPORT std::int64_t i8metis_(const std::int64_t* n, const std::int64_t* entries, const std::int64_t* xadj,
                             const std::int64_t* adjncy, const std::int64_t*, std::int64_t* perm, std::int64_t* iperm,
                             std::int64_t* nparts, const std::int64_t* last_range, std::int64_t* domain_ranges,
                             std::int64_t* ndom, std::int64_t* status, const std::int64_t* parallel, std::int64_t* retry)
{
    *ndom = 0;
    *status = 1;
    // status is 1 beforehand, so both an early return and an exception report a failure, with perm
    // and iperm untouched.
    succeeds([&] {
        constexpr std::int64_t largest = std::numeric_limits<int>::max();
        // The largest int itself is excluded, so that one can still be added, as for the n + 1
        // starts.
        const auto fits = [](std::int64_t value) { return value >= 0 && value < largest; };
        // Must precede the next test, which uses both numbers as lengths of the arrays it reads.
        if (!fits(*n) || !fits(*entries)) return;
        if (!std::all_of(xadj, xadj + *n + 1, fits) || !std::all_of(adjncy, adjncy + *entries, fits)) return;
        const int vertices = int(*n), base = 1, options[8] = {};
        // The limit of 2^20 parts keeps twice the room for ranges within an int. retry goes in as
        // marklevels and comes back with what the dissection made of it.
        int wanted = int(std::clamp<std::int64_t>(*nparts, 0, 1 << 20)), found = 0, error = 0, marklevels = int(*retry);
        const std::vector<int> start(xadj, xadj + *n + 1), index(adjncy, adjncy + *entries);
        // ranges is sized with room_for, as in the functions called below, so what they write
        // fits.
        std::vector<int> order(*n), position(*n), ranges(2 * room_for(wanted));
        if (*parallel == 1) {
            METIS41PARALLELVEXTRAL_NodeND_vextral(&vertices, start.data(), index.data(), &base, options, order.data(),
                                                  position.data(), &wanted, ranges.data(), &found, &error);
        } else {
            METIS41VEXTRAL_NodeND_vextral(&vertices, start.data(), index.data(), &base, options, order.data(), position.data(),
                                          &wanted, ranges.data(), &found, &error, &marklevels);
        }
        if (error != 0) return;
        // last_range is the last index that the caller's array has, so 7 allows 8 words or 4
        // pairs. Longer results are cut; ndom still tells how many domains were found.
        ranges.resize(std::clamp<std::int64_t>(*last_range + 1, 0, std::int64_t(ranges.size())));
        std::ranges::copy(order, perm);
        std::ranges::copy(position, iperm);
        std::ranges::copy(ranges, domain_ranges);
        *nparts = wanted;
        *ndom = found;
        *retry = marklevels;
        *status = 0;
    });
    return *status;
}

} // extern "C"

// Fortran compilers append no, one or two underscores to external names, so the three forms let
// their callers link to the same function.
#define SPELLINGS(name, target) ALIAS(name, target) ALIAS(name##_, target) ALIAS(name##__, target)

SPELLINGS(metis41vextral_nodend_vextral, METIS41VEXTRAL_NodeND_vextral)
SPELLINGS(METIS41VEXTRAL_NODEND_VEXTRAL, METIS41VEXTRAL_NodeND_vextral)
ALIAS(METIS41VEXTRAL_NODEND_vextral, METIS41VEXTRAL_NodeND_vextral)
SPELLINGS(metis41vextral_nodend_partinf2, METIS41VEXTRAL_NodeND_partinf2)
SPELLINGS(METIS41VEXTRAL_NODEND_PARTINF2, METIS41VEXTRAL_NodeND_partinf2)

SPELLINGS(metis41parallelvextral_nodend_vextral, METIS41PARALLELVEXTRAL_NodeND_vextral)
ALIAS(METIS41PARALLELVEXTRAL_NODEND_vextral, METIS41PARALLELVEXTRAL_NodeND_vextral)
ALIAS(METIS41PARALLELVEXTRAL_NODEND_VEXTRAL, METIS41PARALLELVEXTRAL_NodeND_vextral)
SPELLINGS(metis41parallelvextral_nodend_vextral_ord, METIS41PARALLELVEXTRAL_NodeND_vextral_ord)
ALIAS(METIS41PARALLELVEXTRAL_NODEND_vextral_ord, METIS41PARALLELVEXTRAL_NodeND_vextral_ord)
ALIAS(METIS41PARALLELVEXTRAL_NodeND, METIS41VEXTRAL_NodeND)

SPELLINGS(metis51vextral_nodend_vextral, METIS51VEXTRAL_NodeND_vextral)
ALIAS(METIS51VEXTRAL_NODEND_VEXTRAL, METIS51VEXTRAL_NodeND_vextral)
ALIAS(metis51vextral_setdefaultoptions_, METIS51VEXTRAL_SetDefaultOptions)
