/*
 * Drives the library's separate routines with one matrix and aborts at the first result that
 * breaks a basic rule. The first half works on plain arrays numbered from 1 and follows a chain:
 * graph, ordering, elimination tree, column counts, supernodes, schedule, each step fed by the
 * ones before. The second half wraps the same matrix in a record and tries matchings, orderings
 * and conversions on it. Both halves draw their settings from one script, so their order decides
 * which bytes each gets. Checks look at the form of results, such as being a permutation, not at
 * their quality.
 */
#include "support/services.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "vextral.h"
#include "vextral_records.h"
#include "vextral_services.h"

namespace vx::test {

namespace {

using Ints = std::vector<int>;

/// A crash for whoever runs the script.
void demand(bool kept, const char* promise)
{
    // An ordinary test rather than an assert, so it also holds in builds with NDEBUG. The abort
    // lets a fuzzer notice the failure.
    if (kept) return;
    std::fprintf(stderr, "broken promise: %s\n", promise);
    std::abort();
}

// Sorts a copy, so the caller's order survives. A sorted permutation must read base, base + 1 and
// so on; a duplicate or a number out of range breaks this, as 1, 3, 3 does at its second place.
void demand_permutation(Ints p, int base, const char* maker)
{
    std::sort(p.begin(), p.end());
    for (int i = 0; i < int(p.size()); ++i) demand(p[i] == i + base, maker);
}

Ints shifted(Ints values, int by)
{
    for (int& value : values) value += by;
    return values;
}

template <class T, void (*release)(T*)> struct Release { void operator()(T* record) const { release(record); } };
using Sparse = std::unique_ptr<ZEMAVXTR_smat, Release<ZEMAVXTR_smat, ZEMAVXTR_smat_free>>;
using Permutation = std::unique_ptr<ZEMAVXTR_perm, Release<ZEMAVXTR_perm, ZEMAVXTR_perm_free>>;
using Bits = std::unique_ptr<ZEMAVXTR_bitvec, Release<ZEMAVXTR_bitvec, ZEMAVXTR_bitvec_free>>;

/// From the graph to the schedule of supernodes.
void analyse_graph(int n, const Ints& ia, const Ints& ja, Script& script)
{
    const int none = 0, columns = 1 + script.below(90), trailing = script.below(n + 1);
    // An entry off the diagonal can appear in the lists of both its ends, hence twice the entries.
    // The extra element keeps the array from being empty.
    Ints xadj(n + 1), adjncy(2 * ja.size() + 1), perm(n), mask(n), levels(n + 1), vertices(n), invp(n), work(n + 1);
    kg_diafree_adjnodia_vextral_(&n, &none, &none, ia.data(), ja.data(), xadj.data(), adjncy.data());
    genrcmvextral_(&n, xadj.data(), adjncy.data(), perm.data(), mask.data(), levels.data());
    demand_permutation(perm, 1, "genrcm");
    // Replaces the ordering of genrcm, so the tree and everything after it rest on this one.
    genndvextral_(&n, xadj.data(), adjncy.data(), mask.data(), perm.data(), levels.data(), vertices.data());
    demand_permutation(perm, 1, "gennd");
    // The inverse, both numbered from 1: perm 3, 1, 2 gives invp 2, 3, 1. The tree and the counts
    // need the two to match.
    for (int k = 0; k < n; ++k) invp[perm[k] - 1] = k + 1;

    Ints parent(n), ancestor(n), rows(n), counts(n), snode(n), fson(n), brother(n), position(n);
    std::int64_t entries, rows_of_all;
    int supernodes, longest, height;
    etep_vextral_(&n, &none, &none, &none, xadj.data(), adjncy.data(), perm.data(), invp.data(), parent.data(), ancestor.data(), &none, &none);
    lnnt_vextral_(&n, xadj.data(), adjncy.data(), perm.data(), invp.data(), parent.data(), &entries, rows.data(), counts.data(), work.data());
    betee_vextral_(&n, parent.data(), fson.data(), brother.data());
    treeht_vextral_(&n, parent.data(), &height, work.data());
    // Height counts edges: a single root has 0, and a chain of all n columns has n - 1.
    demand(height >= 0 && height < n, "treeht");
    // etst gets a copy to work on, because fndspa and stree still need the parents as etep left
    // them.
    Ints moved = parent;
    etst_vextral_(&n, fson.data(), brother.data(), position.data(), moved.data(), work.data());
    demand_permutation(position, 1, "etst");
    fndspa_vextral_(parent.data(), counts.data(), &rows_of_all, &supernodes, snode.data(), &columns, &longest, &n, &trailing);
    demand(supernodes > 0 && supernodes <= n, "fndspa");
    // These sizes are known only now, from fndspa. The check before it keeps a senseless count
    // from becoming an allocation.
    Ints xsuper(supernodes + 1), suptree(supernodes), schedule(supernodes), sons(supernodes);
    fndspb_vextral_(&supernodes, snode.data(), xsuper.data(), &n);
    // Supernode s covers the columns from xsuper[s] up to the next start, so there is one start
    // more than supernodes. Widths 2, 1, 3 with n = 6 give 1, 3, 4, 7.
    demand(xsuper.front() == 1 && xsuper.back() == n + 1, "fndspb");
    stree_vextral_(&n, &supernodes, xsuper.data(), snode.data(), parent.data(), fson.data(), brother.data(), suptree.data());
    sched_vextral_(&supernodes, suptree.data(), schedule.data(), sons.data());
    // Entries may carry a sign as a mark; only their size names a supernode.
    for (int& s : schedule) s = std::abs(s);
    demand_permutation(schedule, 1, "sched");

    // From -1 to 2, so a negative value is tried too.
    const int delta = script.below(4) - 1;
    gepmmd_vextral_(&n, &none, &none, &none, xadj.data(), adjncy.data(), &none, &delta, invp.data(), perm.data(), nullptr, nullptr, nullptr,
                    nullptr, nullptr, nullptr, nullptr, &none, &none, nullptr);
    demand_permutation(perm, 1, "gepmmd");
    // sets goes in as the wanted number and is looked at again after the call, so the two arrays
    // are sized by the wanted number.
    int sets = 1 + script.below(3), largest, size, start, longest_row, status;
    Ints sizes(sets), starts(sets);
    connected_sets_fc_(&n, ia.data(), ja.data(), mask.data(), vertices.data(), &sets, sizes.data(), starts.data(), &largest, &size, &start,
                       &longest_row, &status);
    demand(sets > 0 && size > 0, "connected_sets");
}

/// Matching, orderings and conversions of the same matrix as a record.
void use_record(int n, Ints ia, Ints ja, std::vector<double> a, bool triangle, Script& script)
{
    const auto numbers = [](Ints& values) { return reinterpret_cast<unsigned*>(values.data()); };
    // The shell refers to the parameters' arrays, which are this function's own copies. The record
    // used from here on is a deep copy, so only the shell itself is freed.
    ZEMAVXTR_smat* const shell = ZEMAVXTR_smat_new_from(n, n, numbers(ia), numbers(ja), a.data(), triangle, 1);
    const Sparse matrix(ZEMAVXTR_smat_copy(shell));
    std::free(shell);
    // Room for 0 to 4 pairs, so an empty record is among the cases.
    const Permutation perm(ZEMAVXTR_perm_new(n)), ranges(ZEMAVXTR_perm_new(2 * script.below(5)));
    // Records number from 0, unlike the plain arrays above. The check reads perm afresh on each
    // use, as every ordering below writes into the same record.
    const auto demand_order = [&](const char* maker) { demand_permutation({perm->p, perm->p + n}, 0, maker); };
    std::vector<double> u(n), v(n);
    const int parallel = script.below(2), parts = script.below(9);
    int levels = script.below(4);
    Ints marks(n);

    ZEMAVXTR_smat_unsym_reordering_mps(matrix.get(), perm.get(), u.data(), v.data(), 0);
    demand_order("unsym_reordering_mps");
    // The difference is 0 for finite numbers and NaN for infinities and NaN, which makes the
    // comparison fail.
    for (const double x : u) demand(x - x == 0, "finite logarithms");
    ZEMAVXTR_smat_reordering_gepmmd(matrix.get(), perm.get());
    demand_order("reordering_gepmmd");
    ZEMAVXTR_smat_reordering_gepcmd(matrix.get(), perm.get(), parts);
    demand_order("reordering_gepcmd");
    ZEMAVXTR_smat_reordering_amd(matrix.get(), perm.get());
    demand_order("reordering_amd");
    // The ordering may change ranges->n, so the size is kept and put back before the second one
    // gets the same record.
    const unsigned room = ranges->n;
    ZEMAVXTR_smat_reordering_metis_ddist(matrix.get(), perm.get(), parts, ranges.get(), parallel, &levels, marks.data());
    demand_order("reordering_metis_ddist");
    ranges->n = room;
    smat_reordering_metis51_ddist(matrix.get(), perm.get(), parts, ranges.get(), parallel, &levels, marks.data());
    demand_order("reordering_metis51_ddist");

    const Sparse permuted(ZEMAVXTR_smat_copy_permute(matrix.get(), perm.get(), 1)), transposed(ZEMAVXTR_smat_copy_trans(matrix.get()));
    ZEMAVXTR_smat_guess_constraint_size(matrix.get());
    if (triangle) {
        // Copies of the structure, so that mps_sym works on arrays apart from the record, which is
        // needed again below.
        Ints match(n), start(matrix->ia, matrix->ia + n + 1), column(matrix->ja, matrix->ja + matrix->nnz);
        std::vector<double> row_log(n), column_log(n);
        // The matching gets both triangles, while the record holds one.
        const Sparse full(ZEMAVXTR_smat_copy_full_structure(matrix.get(), 1, nullptr));
        // Success is 0 here but 1 for mps_sym below.
        demand(mps_vextral(0, 0, 0, n, reinterpret_cast<int*>(full->ia), reinterpret_cast<int*>(full->ja), full->a, match.data(), row_log.data(),
                           column_log.data(), script.below(2)) == 0, "mps_vextral");
        demand_permutation(match, 0, "mps_vextral");
        const Bits single(ZEMAVXTR_bitvec_new(n));
        const int wanted = 1 + script.below(4);
        // Two numbers for each wanted domain.
        Ints domains(2 * wanted);
        int found;
        demand(ZEMAVXTR_mps_sym_vextral(n, start.data(), column.data(), matrix->a, script.below(5), &wanted, match.data(), single.get(), &found,
                                        domains.data(), &parallel, &levels, marks.data()) == 1, "mps_sym");
        demand_permutation(match, 0, "mps_sym");
        // Built from the match that mps_sym has just written over that of mps_vextral. places has
        // an element for each stored entry.
        const Permutation order(ZEMAVXTR_perm_new_copy_from(n, match.data())), places(ZEMAVXTR_perm_new(matrix->nnz));
        const Sparse padded(ZEMAVXTR_build_padded_2x2_mat(matrix.get(), order.get(), single.get(), places.get()));
        // The pointer is tested first, so a failed build ends with the message and not in
        // check_ja.
        demand(padded && ZEMAVXTR_smat_check_ja(padded.get()), "padded matrix");
    }
    // Nothing reads either record after these two calls, so they are free to change them in place.
    ZEMAVXTR_smat_symmetrize_structure(matrix.get());
    ZEMAVXTR_smat_insert_zero_diags(permuted.get());
}

} // namespace

void use_services(int n, const std::vector<int>& ia, const std::vector<int>& ja, const std::vector<double>& a, bool triangle, Script& script)
{
    analyse_graph(n, ia, ja, script);
    use_record(n, ia, ja, a, triangle, script);
}

} // namespace vx::test
