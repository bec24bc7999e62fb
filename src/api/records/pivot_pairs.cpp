// 1x1 and 2x2 pivots of symmetric matrices, and orderings, on the records of C programs.

#include <algorithm>
#include <bit>
#include <cmath>
#include <exception>
#include <memory>
#include <span>
#include <vector>

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"
#include "base/threads.h"
#include "order/ordering.h"
#include "order/pairing.h"
#include "order/preprocess.h"
#include "sparse/adjacency.h"
#include "sparse/permutation.h"
#include "symbolic/structure.h"
#include "vextral_records.h"

using vx::Pattern, vx::Plan, vx::Range, vx::rows_of;

namespace {

/// Pairs of first and last positions; returns how many there are.
int write_domains(std::span<const Range> domains, int n, int* ddist)
{
    const Range whole{0, n - 1};
    if (domains.empty()) domains = {&whole, 1};
    for (const Range& domain : domains) {
        *ddist++ = domain.first;
        *ddist++ = domain.last;
    }
    return int(domains.size());
}

/// How many to ask for when there is room for so many: dissections round them up to a power of 2.
int domains_for(int room) { return int(std::bit_floor(unsigned(std::max(room, 1)))); }

/// perm gets the new position of each row; when the ordering fails, the rows stay where they are.
std::vector<Range> order(const ZEMAVXTR_smat* A, ZEMAVXTR_perm* perm, Plan::Method method, int domains = 1, bool parallel = false)
{
    DEMAND(perm != nullptr, "perm != NULL");
    DEMAND(perm->n == A->m, "perm->n == A->m");
    try {
        vx::Ordering found = vx::order(vx::adjacency(rows_of(*A)), {}, {method, parallel, domains, parallel ? vx::allowed_threads() : 1, {}});
        vx::invert(found.perm, perm->p);
        return std::move(found.domains);
    } catch (const std::exception&) {
        ZEMAVXTR_perm_ident(perm);
        return {};
    }
}

void dissect(const ZEMAVXTR_smat* A, ZEMAVXTR_perm* perm, Plan::Method method, int nparts, ZEMAVXTR_perm* ddist, bool parallel,
             int* sepmarks)
{
    DEMAND(ddist != nullptr, "ddist != NULL");
    DEMAND((ddist->n & 1) == 0, "(ddist->n & 1) == 0");
    const std::vector<Range> domains = order(A, perm, method, domains_for(std::min(nparts, int(ddist->n / 2))), parallel);
    if (ddist->n > 0) ddist->n = 2 * write_domains(domains, int(A->m), ddist->p);
    std::fill_n(sepmarks, A->m, 0);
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
        const vx::Pairs pairs(matrix, {.matched_row = {}, .partner = vx::find_pairs(matrix, {match, std::size_t(n)}), .scaling = {}});
        vx::Analysis analysis;
        analysis.n = n;
        analysis.plan.method = Plan::Method(method);
        const int parts = analysis.plan.threads = domains_for(*nparts);
        analysis.plan.parallel_dissection = *parallel == 1;
        vx::Evaluation known;
        const std::vector<Range> domains = order_equations(analysis, vx::adjacency_of_triangle(matrix.rows), pairs, nullptr, parts, known);

        *ndom = write_domains(domains, n, ddist);
        *marklevels = 1;
        std::fill_n(sepmarks, n, 0);
        std::ranges::copy(analysis.perm, match);
        for (int k = 0; k < n; ++k) (pairs.partner(match[k]) == match[k] ? ZEMAVXTR_bitvec_set : ZEMAVXTR_bitvec_unset)(sym_perm_1x1_pivots, k);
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
        const vx::Ordering found = vx::order(vx::adjacency_of_triangle({n, ia, ja, 0}), {}, {
            .method = Plan::Method(method), .parallel = *parallel == 1, .domains = domains_for(*nparts), .threads = domains_for(*nparts)});
        std::vector<int> position(n), matched(match, match + n);
        vx::invert(found.perm, position.data());
        ZEMAVXTR_perm order{unsigned(n), position.data()}, matching{unsigned(n), matched.data()};
        const std::unique_ptr<ZEMAVXTR_permcycle, decltype(&ZEMAVXTR_permcycle_free)>
            cycles(ZEMAVXTR_permcycle_new_from(&matching), ZEMAVXTR_permcycle_free),
            pieces(cycles ? ZEMAVXTR_permcycle_split_2(cycles.get()) : nullptr, ZEMAVXTR_permcycle_free);
        if (!pieces) return 0;
        ZEMAVXTR_enforce_2x2_blocking_order(&A, &order, pieces.get());
        *ndom = write_domains(found.domains, n, ddist);
        *marklevels = 1;
        std::fill_n(sepmarks, n, 0);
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
    order(A, perm, Plan::Method::constrained_minimum_degree, ndomains);
}

EXPORT void ZEMAVXTR_smat_reordering_metis_ddist(const ZEMAVXTR_smat* A, ZEMAVXTR_perm* perm, int nparts, ZEMAVXTR_perm* ddist,
                                                 int parallel, int* marklevels, int* sepmarks)
{
    dissect(A, perm, Plan::Method::dissection, nparts, ddist, parallel == 1, sepmarks);
    *marklevels = 1;
}

EXPORT void smat_reordering_metis51_ddist(const ZEMAVXTR_smat* A, ZEMAVXTR_perm* perm, int nparts, ZEMAVXTR_perm* ddist, int,
                                          int* marklevels, int* sepmarks)
{
    dissect(A, perm, Plan::Method::dissection_metis5, nparts, ddist, false, sepmarks);
    *marklevels = 1;
}

EXPORT unsigned ZEMAVXTR_smat_guess_constraint_size(const ZEMAVXTR_smat* A)
{
    constexpr double negligible = 1e-8;
    vx::require_values(*A);
    for (unsigned i = 0; i + 1 < A->m; ++i) {
        unsigned k = A->ia[i];
        while (k < A->ia[i + 1] && A->ja[k] < i) ++k;
        if (k + 1 == A->ia[i + 1] && vx::modulus(*A, k) <= negligible) return A->m - i;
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
