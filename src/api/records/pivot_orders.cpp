// Orders in which pivots of one and two rows stay together, on the records of C programs.

#include <algorithm>
#include <cmath>
#include <span>

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"
#include "api/records/reorderings.h"
#include "base/log.h"
#include "base/timer.h"
#include "order/ordering.h"
#include "order/pairing.h"
#include "sparse/permutation.h"
#include "vextral_records.h"

using namespace vx;

namespace {

/// result[p[i]] = i.
std::vector<int> inverse(const perm* p)
{
    const std::span<const int> entries(p->p, p->n);
    DEMAND(!check_permutation(entries), "perm_is_consistent (perm)");
    std::vector<int> result(p->n);
    invert(entries, result.data());
    return result;
}

/// Whether a pivot of one row stands at position k. When not, one of two begins there.
bool is_single(const bitvec* singles, unsigned k)
{
    DEMAND(k < singles->size, "bit < bv->size");
    return singles->bits[k / 32] >> k % 32 & 1;
}

} // namespace

Groups vx::pivots_at(const bitvec* singles, unsigned n)
{
    Groups pivots;
    for (unsigned k = 0; k < n; ++k) {
        pivots.member.push_back(int(k));
        if (!is_single(singles, k)) {
            DEMAND(k + 1 < n, "i < A_struct->m - 1");
            pivots.member.push_back(int(++k));
        }
        pivots.close();
    }
    return pivots;
}

namespace {

/// p gets the position of each row, singles those of the pivots of one row.
void place_pivots(std::span<const int> matched_row, perm* p, bitvec* singles)
{
    LOG_DEBUG("Symmetric maxmatching reordering ...");
    Stopwatch watch;
    DEMAND(singles != nullptr, "sym_perm_1x1_pivots != NULL");
    std::vector<unsigned> equation(matched_row.size()), start(matched_row.size() + 1);
    const int count = find_cycles(matched_row, equation.data(), start.data());
    const permcycle cycles{unsigned(matched_row.size()), unsigned(count), equation.data(), start.data()};
    log::status("%s", lengths(&cycles).c_str());

    const Groups pivots = pivots_of(matched_row);
    ZEMAVXTR_bitvec_clear(singles);
    for (int g = 0; g < pivots.count(); ++g)
        if (pivots.members(g).size() == 1) ZEMAVXTR_bitvec_set(singles, unsigned(pivots.first[g]));
    invert(pivots.member, p->p);
    log::status("Symmetric maxmatching reordering finished.");
    log::status("Symmetric maxmatching took %f secs.", watch.lap());
}

/// Where the equations of a pair have the same columns and where each entry of A goes.
template <class Matrix>
Pattern padded(const Matrix* A, std::span<const int> equation, ZEMAVXTR_bitvec* singles, ZEMAVXTR_perm* map)
{
    DEMAND(map->n == A->nnz, "map_o2f->n == A->nnz");
    std::vector<int> partner(equation.begin(), equation.end());
    const Groups pivots = pivots_at(singles, unsigned(equation.size()));
    for (int g = 0; g < pivots.count(); ++g) {
        const int first = equation[pivots.members(g).front()], last = equation[pivots.members(g).back()];
        partner[first] = last;
        partner[last] = first;
    }
    DEMAND(A->m == A->n && !check_triangle(unchecked(*A)), "A is an upper triangle");
    Pattern result = pad_pairs(rows_of(*A), partner);
    for (unsigned i = 0; i < A->m; ++i)
        for (unsigned k = A->ia[i], place = unsigned(result.start[i]); k < A->ia[i + 1]; ++k) {
            while (result.index[place] != int(A->ja[k])) ++place;
            map->p[k] = int(place);
        }
    for (unsigned k = 0; k < singles->size; ++k) ZEMAVXTR_bitvec_set(singles, k);
    return result;
}

/// The modulus of what a row begins with, in a triangle mostly the diagonal entry.
template <class Matrix> double first_modulus(const Matrix* A, int i)
{
    return A->ia[i] == A->ia[i + 1] ? 0 : modulus(*A, A->ia[i]);
}

struct Placement { int singles = 0, couples = 0, apart = 0; };

/// Moves a pivot below `weak` behind its partner, which comes later. order: the position of each row.
template <class Matrix> Placement place_beside_partners(const Matrix* A, perm* order, const permcycle* cycles, double weak)
{
    DEMAND(A->sym, "A->sym");
    require_values(*A);
    const auto pivot = [&](int i) { return first_modulus(A, i); };
    const std::vector<int> equation = inverse(order);
    std::vector<int> partner(A->m), result;
    for (unsigned c = 0; c < cycles->ncycles; ++c) {
        const unsigned start = cycles->start[c], last = cycles->start[c + 1] - 1;
        const unsigned first = cycles->elems[start], second = cycles->elems[std::min(start + 1, last)];
        partner[first] = int(second);
        partner[second] = int(first);
    }
    Placement placed;
    for (const int i : equation) {
        const int other = partner[i];
        const bool first = order->p[i] < order->p[other];
        if (first && pivot(i) < weak) continue;                         // comes together with the other one
        const bool waited = order->p[other] < order->p[i] && pivot(other) < weak;
        ++(other == i ? placed.singles : waited ? placed.couples : placed.apart);
        result.push_back(i);
        if (waited) result.insert(result.end() - (pivot(other) > pivot(i)), other);
    }
    DEMAND(result.size() == A->m, "mod_cnt == A->m");
    invert(result, order->p);
    return placed;
}

/// One row for each pivot, in place: where any of its rows has an entry.
void condense(smat* A, const Groups& pivots)
{
    std::vector<int> pivot(A->m);
    for (int g = 0; g < pivots.count(); ++g)
        for (const int k : pivots.members(g)) pivot[k] = g;
    std::vector<Placed> entries;
    entries.reserve(A->nnz);
    for (int i = 0; i < int(A->m); ++i)
        for (unsigned k = A->ia[i]; k < A->ia[i + 1]; ++k)
            if (int(A->ja[k]) >= i) entries.push_back({pivot[i], pivot[A->ja[k]], 0});
    const Arranged merged = arrange(pivots.count(), pivots.count(), entries);
    unsigned* next = A->ja;
    for (int g = 0; g < pivots.count(); ++g) {
        next = std::unique_copy(merged.column.begin() + merged.start[g], merged.column.begin() + merged.start[g + 1], next);
        A->ia[g + 1] = unsigned(next - A->ja);
    }
    A->m = A->n = unsigned(pivots.count());
    A->nnz = A->ia[A->m];
    A->sym = 1;
    LOG_DEBUG("Condensed system has dimension: %d", int(A->m));
}

/// The positions of all rows from those of the pivots.
std::vector<int> expand(const Groups& pivots, std::span<const int> to)
{
    DEMAND(!check_permutation(to), "perm_is_consistent (expanded_perm)");
    Ordering order;
    order.perm.resize(to.size());
    invert(to, order.perm.data());
    std::vector<int> result(pivots.member.size());
    invert(expanded(order, pivots).perm, result.data());
    return result;
}

/// Where an ordering puts the rows that have these positions when it keeps pivots together.
std::vector<int> reordered(const smat* A, const perm* p, const bitvec* singles, Reorder reorder)
{
    const std::span<const int> position(p->p, p->n);
    DEMAND(!check_permutation(position), "perm_is_consistent (perm)");
    smat structure = *A;
    structure.a = nullptr;
    const OwnedMatrix K(vx::new_matrix(permute(rows_of(*A), position, true), structure, A->n, true));
    const Groups pivots = pivots_at(singles, A->m);
    condense(K.get(), pivots);
    std::vector<int> to(K->m);
    perm order{K->m, to.data()};
    reorder(K.get(), &order);
    return expand(pivots, to);
}

} // namespace

void vx::pair_pivots(smat* A, perm* p, vec* scale, Match match, bitvec* singles)
{
    or_end([&] {
        std::vector<int> matched_row(A->m);
        std::vector<double> columns(A->m);
        perm matching{A->m, matched_row.data()};
        vec v{A->m, columns.data(), A->m, 0};
        match(A, &matching, scale, &v);
        DEMAND(!check_permutation(matched_row), "perm_is_consistent (perm)");
        if (std::ranges::is_sorted(matched_row)) log::warning("Permutation is the identical permutation!");
        place_pivots(matched_row, p, singles);
        for (unsigned i = 0; i < A->m; ++i) scale->v[i] = std::exp((scale->v[i] + columns[i]) / 2);
    });
}

void vx::order_pivots(smat* A, perm* p, vec* scale, Match match, Reorder reorder, bitvec* singles)
{
    pair_pivots(A, p, scale, match, singles);
    or_end([&] {
        const std::vector<int> to = reordered(A, p, singles, reorder);
        for (unsigned i = 0; i < p->n; ++i) p->p[i] = to[p->p[i]];
    });
}

extern "C" {

EXPORT ZEMAVXTR_smat* ZEMAVXTR_build_padded_2x2_mat(const ZEMAVXTR_smat* A, const ZEMAVXTR_perm* order, ZEMAVXTR_bitvec* flags,
                                                    ZEMAVXTR_perm* map_o2f)
{
    return unless_out_of_memory([&] {
        const Pattern pattern = padded(A, {order->p, order->n}, flags, map_o2f);
        ZEMAVXTR_smat* result = ZEMAVXTR_smat_new_nnz_struct(A->m, A->n, unsigned(pattern.entries()), A->sym);
        if (!result) return result;
        std::ranges::copy(pattern.start, result->ia);
        std::ranges::copy(pattern.index, result->ja);
        return result;
    });
}

EXPORT void ZEMAVXTR_enforce_2x2_blocking_order(const ZEMAVXTR_smat* A, ZEMAVXTR_perm* order, const ZEMAVXTR_permcycle* pieces)
{
    unless_out_of_memory([&] { place_beside_partners(A, order, pieces, 1e-4); });
}

EXPORT void smat_reordering_matching_sym2(smat* A, perm* M, perm* p, bitvec* sym_perm_1x1_pivots)
{
    or_end([&] {
        DEMAND(M->n == A->m && !check_permutation({M->p, M->n}), "perm_is_consistent (perm)");
        place_pivots({M->p, M->n}, p, sym_perm_1x1_pivots);
    });
}

EXPORT void compress_2x2_blocks(smat* A, bitvec* one_by_one, perm* cmap)
{
    or_end([&] {
        const Groups pivots = pivots_at(one_by_one, A->m);
        condense(A, pivots);
        std::copy_n(pivots.first.begin(), pivots.count(), cmap->p);
    });
}

EXPORT perm* expand_cond_perm(bitvec* one_by_one, perm* cmap, perm* O)
{
    return or_end([&] {
        unsigned n = 0;
        for (unsigned g = 0; g < O->n; ++g) n += is_single(one_by_one, unsigned(cmap->p[g])) ? 1 : 2;
        perm* const result = new_permutation(expand(pivots_at(one_by_one, n), {O->p, O->n}));
        std::ranges::copy(inverse(O), O->p);
        return result;
    });
}

EXPORT perm* condense_metis_perm(smat* A, bitvec* one_by_one, perm* p)
{
    return or_end([&] { return new_permutation(reordered(A, p, one_by_one, reorder_by_dissection)); });
}

EXPORT int smat_symmetrize_combine_2x2_frr(smat* A, perm* p, vec* scale, Match match, Reorder order, bitvec* one_by_one)
{
    order_pivots(A, p, scale, match, order, one_by_one);
    return 1;
}

EXPORT int smat_symmetrize_scaling_frr(smat* A, perm* p, vec* scale, Match match, Reorder, bitvec* one_by_one)
{
    pair_pivots(A, p, scale, match, one_by_one);
    return 1;
}

EXPORT void put_zero_1x1s_to_end(smat* A, perm* p, bitvec* one_by_one)
{
    DEMAND(A->sym, "A->sym");
    require_values(*A);
    or_end([&] {
        std::vector<int> equation = inverse(p);
        const auto moved = std::stable_partition(equation.begin(), equation.end(), [&](int i) {
            return !is_single(one_by_one, unsigned(p->p[i])) || first_modulus(A, i) != 0;
        });
        std::reverse(moved, equation.end());                // the first one goes to the very end
        log::status("Number of 1x1 zero diagonals put to end:  %d", int(equation.end() - moved));
        invert(equation, p->p);
    });
}

EXPORT void enforce_2x2_blocking_order(smat* A, perm* p, permcycle* cycles)
{
    or_end([&] {
        const Placement placed = place_beside_partners(A, p, cycles, 1e-6);
        log::status("1x1 elements:            %d", placed.singles);
        log::status("2x2 couples:             %d", placed.couples);
        log::status("Untouched 2-c elements:  %d", placed.apart);
    });
}

EXPORT void build_diag22_reordering(perm* sm, bitvec* pairs, perm* s22p, bitvec* one_by_one)
{
    or_end([&] {
        std::vector<int> equation;
        std::vector<bool> placed(sm->n);
        ZEMAVXTR_bitvec_clear(one_by_one);
        for (unsigned i = 0; i < sm->n; ++i) {
            if (placed[i]) continue;
            if (!ZEMAVXTR_bitvec_is_set(pairs, i)) {
                ZEMAVXTR_bitvec_set(one_by_one, unsigned(equation.size()));
                equation.push_back(int(i));
                continue;
            }
            equation.insert(equation.end(), {int(i), sm->p[i]});
            if (unsigned(sm->p[i]) < sm->n) placed[sm->p[i]] = true;
        }
        DEMAND(equation.size() == sm->n, "cnt == sm->n");
        DEMAND(!check_permutation(equation), "perm_is_consistent (s22p)");
        invert(equation, s22p->p);
    });
}

EXPORT smat* build_padded_2x2_mat(smat* A, perm* s22p, bitvec* one_by_one, perm* map, void*)
{
    return or_end_unordered([&] {
        const Pattern pattern = padded(A, inverse(s22p), one_by_one, map);
        return new_matrix(pattern.start, pattern.index, A->n, A->sym, false, 0);
    });
}

} // extern "C"
