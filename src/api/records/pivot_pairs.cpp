// 1x1 and 2x2 pivots of symmetric matrices, and orderings, on the records of C programs.

#include <algorithm>
#include <bit>
#include <cmath>
#include <exception>
#include <memory>
#include <span>
#include <vector>

#include "api/domains.h"
#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"
#include "base/threads.h"
#include "order/groups.h"
#include "order/ordering.h"
#include "order/pairing.h"
#include "sparse/adjacency.h"
#include "sparse/permutation.h"
#include "vextral_records.h"

using vx::Pattern, vx::Plan, vx::Range, vx::rows_of;

namespace {

/// How many domains to ask for when there is room for so many: dissections round them up to a power of 2.
int domains_for(int room) { return int(std::bit_floor(unsigned(std::max(room, 1)))); }

/// An ordering and, see api/domains.h, what callers want to know of it. Only our own dissection on one thread marks separators.
struct Wish {
    Wish(Plan::Method method, int domains = 1, bool parallel = false, int marklevels = 1)
        : method(method), domains(domains), parallel(parallel), marklevels(method == Plan::Method::dissection && !parallel ? marklevels : 1)
    {
    }

    Plan::Method method;
    int domains;
    bool parallel;
    int marklevels;
};

vx::Ordering order(const Pattern& graph, std::span<const int> weight, const Wish& wish)
{
    const int domains = wish.marklevels > 1 ? vx::domains_to_find(wish.domains, wish.marklevels) : wish.domains;
    return vx::order(graph, weight, {.method = wish.method, .parallel = wish.parallel, .domains = domains,
                                     .threads = wish.parallel ? vx::allowed_threads() : 1});
}

/// Writes the domains as pairs of first and last positions; returns how many there are. marklevels becomes 1 where nothing is marked. mark(k):
/// a separator that is to be marked has position k. Without memory nothing is written.
template <class Mark> int tell(const vx::Ordering& found, Wish wish, int* ddist, int& marklevels, Mark&& mark)
{
    vx::Domains domains{found.domains, {}};
    if (!found.parts.empty()) domains = choose_domains(found, wish.domains, wish.marklevels);
    if (domains.ranges.empty()) domains.ranges = {{0, int(found.perm.size()) - 1}};
    marklevels = wish.marklevels;
    for (std::size_t k = 0; k < domains.marked.size() && marklevels > 1; ++k)
        if (domains.marked[k]) mark(int(k));
    for (const Range& range : domains.ranges) {
        *ddist++ = range.first;
        *ddist++ = range.last;
    }
    return int(domains.ranges.size());
}

/// perm gets the new position of each row; when the ordering or what also(ordering) does fails, the rows stay where they are.
template <class Also> void order(const ZEMAVXTR_smat* A, ZEMAVXTR_perm* perm, const Wish& wish, Also&& also)
{
    DEMAND(perm != nullptr, "perm != NULL");
    DEMAND(perm->n == A->m, "perm->n == A->m");
    try {
        const vx::Ordering found = order(vx::adjacency(rows_of(*A)), {}, wish);
        also(found);
        vx::invert(found.perm, perm->p);
    } catch (const std::exception&) {
        ZEMAVXTR_perm_ident(perm);
    }
}

void order(const ZEMAVXTR_smat* A, ZEMAVXTR_perm* perm, const Wish& wish)
{
    order(A, perm, wish, [](const vx::Ordering&) {});
}

void dissect(const ZEMAVXTR_smat* A, ZEMAVXTR_perm* perm, Wish wish, ZEMAVXTR_perm* ddist, int* marklevels, int* sepmarks)
{
    DEMAND(ddist != nullptr, "ddist != NULL");
    DEMAND((ddist->n & 1) == 0, "(ddist->n & 1) == 0");
    const int room = int(ddist->n / 2);
    wish.domains = domains_for(std::min(wish.domains, room));
    std::fill_n(sepmarks, A->m, 0);
    *marklevels = 1;
    if (room > 0) {                                     // all in one, until more is known
        ddist->n = 2;
        ddist->p[0] = 0;
        ddist->p[1] = int(A->m) - 1;
    }
    order(A, perm, wish, [&](const vx::Ordering& found) {
        if (room > 0) ddist->n = 2 * tell(found, wish, ddist->p, *marklevels, [&](int k) { sepmarks[found.perm[k]] = -1; });
    });
}

} // namespace

extern "C" {

EXPORT int ZEMAVXTR_mps_sym_vextral(int n, const int* ia, const int* ja, const double* a, int method, const int* nparts, int* match,
                                    ZEMAVXTR_bitvec* sym_perm_1x1_pivots, int* ndom, int* ddist, const int* parallel, int* marklevels,
                                    int* sepmarks)
{
    DEMAND(sym_perm_1x1_pivots != nullptr, "sym_perm_1x1_pivots != NULL");
    try {
        const vx::Matrix matrix{vx::MatrixType::real_symmetric, {n, ia, ja, 0}, a};
        const std::vector<int> partner = vx::find_pairs(matrix, {match, std::size_t(n)});
        const vx::Groups pivots = vx::pairs_of(partner);
        const Pattern graph = vx::adjacency_of_triangle(matrix.rows);
        const Wish wish(Plan::Method(method), domains_for(*nparts), *parallel == 1, *marklevels);
        const vx::Ordering found = expanded(order(quotient(graph, pivots), pivots.weights(), wish), pivots);

        std::fill_n(sepmarks, n, 0);
        *ndom = tell(found, wish, ddist, *marklevels, [=](int k) { sepmarks[k] = -1; });
        std::ranges::copy(found.perm, match);
        for (int k = 0; k < n; ++k) (partner[match[k]] == match[k] ? ZEMAVXTR_bitvec_set : ZEMAVXTR_bitvec_unset)(sym_perm_1x1_pivots, k);
        return 1;
    } catch (const std::exception&) {
        return 0;
    }
}

EXPORT int ZEMAVXTR_mps_sym_2(int n, const int* ia, const int* ja, const double* a, int method, const int* nparts, int* match, int* ndom,
                              int* ddist, const int* parallel, int* marklevels, int* sepmarks)
{
    try {
        ZEMAVXTR_smat A{};
        A.m = A.n = unsigned(n);
        A.nnz = unsigned(ia[n]);
        A.sym = 1;
        A.ia = reinterpret_cast<unsigned*>(const_cast<int*>(ia));
        A.ja = reinterpret_cast<unsigned*>(const_cast<int*>(ja));
        A.a = const_cast<double*>(a);
        const Wish wish(Plan::Method(method), domains_for(*nparts), *parallel == 1, *marklevels);
        const vx::Ordering found = order(vx::adjacency_of_triangle({n, ia, ja, 0}), {}, wish);
        std::vector<int> position(n), matched(match, match + n);
        vx::invert(found.perm, position.data());
        ZEMAVXTR_perm order{unsigned(n), position.data()}, matching{unsigned(n), matched.data()};
        const std::unique_ptr<ZEMAVXTR_permcycle, decltype(&ZEMAVXTR_permcycle_free)>
            cycles(ZEMAVXTR_permcycle_new_from(&matching), ZEMAVXTR_permcycle_free),
            pieces(cycles ? ZEMAVXTR_permcycle_split_2(cycles.get()) : nullptr, ZEMAVXTR_permcycle_free);
        if (!pieces) return 0;
        ZEMAVXTR_enforce_2x2_blocking_order(&A, &order, pieces.get());
        std::fill_n(sepmarks, n, 0);
        *ndom = tell(found, wish, ddist, *marklevels, [&](int k) { sepmarks[found.perm[k]] = -1; });
        vx::invert(position, match);
        return 1;
    } catch (const std::exception&) {
        return 0;
    }
}

EXPORT void ZEMAVXTR_smat_reordering_gepmmd(const ZEMAVXTR_smat* A, ZEMAVXTR_perm* perm) { order(A, perm, Plan::Method::minimum_degree); }
EXPORT void ZEMAVXTR_smat_reordering_amd(const ZEMAVXTR_smat* A, ZEMAVXTR_perm* perm) { order(A, perm, Plan::Method::amd); }

EXPORT void ZEMAVXTR_smat_reordering_gepcmd(const ZEMAVXTR_smat* A, ZEMAVXTR_perm* perm, int ndomains)
{
    order(A, perm, {Plan::Method::constrained_minimum_degree, ndomains});
}

EXPORT void ZEMAVXTR_smat_reordering_metis_ddist(const ZEMAVXTR_smat* A, ZEMAVXTR_perm* perm, int nparts, ZEMAVXTR_perm* ddist,
                                                 int parallel, int* marklevels, int* sepmarks)
{
    dissect(A, perm, {Plan::Method::dissection, nparts, parallel == 1, *marklevels}, ddist, marklevels, sepmarks);
}

EXPORT void smat_reordering_metis51_ddist(const ZEMAVXTR_smat* A, ZEMAVXTR_perm* perm, int nparts, ZEMAVXTR_perm* ddist, int,
                                          int* marklevels, int* sepmarks)
{
    dissect(A, perm, {Plan::Method::dissection_metis5, nparts}, ddist, marklevels, sepmarks);
}

EXPORT unsigned ZEMAVXTR_smat_guess_constraint_size(const ZEMAVXTR_smat* A)
{
    constexpr double largest_missing_diagonal = 1e-8;
    vx::require_values(*A);
    for (unsigned i = 0; i + 1 < A->m; ++i) {
        unsigned k = A->ia[i];
        while (k < A->ia[i + 1] && A->ja[k] < i) ++k;
        if (k + 1 == A->ia[i + 1] && vx::modulus(*A, k) <= largest_missing_diagonal) return A->m - i;
    }
    return 0;
}

EXPORT void ZEMAVXTR_smat_equilibrate_ts(const ZEMAVXTR_smat* A, double* s)
{
    vx::require_values(*A);
    std::fill_n(s, A->m, 0.0);                                          // first the largest scaled entry above the diagonal
    for (unsigned i = 0; i < A->m; ++i) {
        const unsigned first = A->ia[i], end = A->ia[i + 1];
        DEMAND(first < end && A->ja[first] == i, "A->ja[j] == i");
        const double pivot = vx::modulus(*A, first);
        double size = std::max(std::sqrt(pivot), s[i]);
        for (unsigned k = first + 1; k < end && s[i] == 0 && pivot == 0; ++k) size = std::max(size, vx::modulus(*A, k));
        if (size == 0) size = 1;
        for (unsigned k = first + 1; k < end; ++k) s[A->ja[k]] = std::max(s[A->ja[k]], vx::modulus(*A, k) / size);
        s[i] = 1 / size;
    }
}

} // extern "C"
