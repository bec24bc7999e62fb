// Patterns of factors and their inverses as records of C programs.

#include "symbolic/fill.h"

#include <algorithm>

#include "api/export.h"
#include "api/records/records.h"
#include "base/log.h"
#include "base/timer.h"
#include "sparse/permutation.h"

using namespace vx;

namespace {

smat* new_factor_pattern(const smat* A, std::span<const int> to, bool triangle)
{
    REQUIRE(A->m == A->n);
    return or_end([&] {
        // The permutation is checked before factor_pattern works with it. gen_symbolic_fact passes
        // an empty span, which stands for no reordering.
        DEMAND(!check_permutation(to), "perm_is_consistent (perm)");
        const Pattern pattern = factor_pattern(rows_of(*A), A->sym, to);
        return new_matrix(pattern.start, pattern.index, A->n, triangle, false, 0);
    });
}

smat* new_permuted_factor_pattern(const smat* A, const perm* p, bool triangle)
{
    // The length is compared here because the span made below carries the length of p, not that of
    // A.
    DEMAND(p->n == A->m, "perm->n == A->m");
    return new_factor_pattern(A, {p->p, p->n}, triangle);
}

smat* new_inverse_pattern(const smat* L, Fill fill)
{
    // The column indices are compared with the number of rows before inverse_pattern sees them, so
    // that each can also serve as the number of a row.
    DEMAND(std::all_of(L->ja, L->ja + L->ia[L->m], [=](unsigned j) { return j < L->m; }), "bit < bv->size");
    return or_end([&] {
        const Pattern pattern = inverse_pattern(rows_of(*L), fill);
        return new_matrix(pattern.start, pattern.index, L->n, L->sym, false, 0);
    });
}

template <class Make> smat* timed(const char* what, const Make& make)
{
    LOG_DEBUG("%s ...", what);
    Stopwatch watch;
    smat* const result = make();
    log::status("%s took %f secs.", what, watch.lap());
    return result;
}

} // namespace

extern "C" {

EXPORT smat* gen_symbolic_fact(smat* A)
{
    return timed("Symbolic factorization", [=] { return new_factor_pattern(A, {}, A->sym); });
}

EXPORT smat* smat_symbolic_fact(smat* A, perm* p)
{
    return timed("Symbolic factorization", [=] { return new_permuted_factor_pattern(A, p, A->sym); });
}

EXPORT smat* smat_symbolic_fact_rc(smat* A, perm* p)
{
    // The last argument reaches only the new matrix and not factor_pattern. The entries are thus
    // those of smat_symbolic_fact; the mark as a triangle is set whatever A->sym says.
    return timed("Symbolic RC factorization", [=] { return new_permuted_factor_pattern(A, p, true); });
}

/// The diagonal and what follows it without a gap become one index, the last of them.
EXPORT smat* smat_symbolic_fact_dbc(smat* A, perm* p)
{
    LOG_DEBUG("Symbolic factorization (DBC) ...");
    Stopwatch watch;
    smat* const result = new_permuted_factor_pattern(A, p, A->sym);
    unsigned kept = 0;
    // k runs through the old entries and is not reset, because the old start of a row has already
    // been overwritten when its turn comes. After each row k equals its old end.
    for (unsigned i = 0, k = 0; i < result->m; ++i) {
        const unsigned end = result->ia[i + 1];
        // This steps past the run and then one back, to its last index: a row 0, 1, 2, 5 becomes
        // 2, 5. In an empty row both steps cancel and nothing is copied.
        for (++k; k < end && result->ja[k] == result->ja[k - 1] + 1;) ++k;
        // kept is never ahead of k, so the row can be packed in place without losing entries still
        // to be read.
        for (--k; k < end; ++k) result->ja[kept++] = result->ja[k];
        result->ia[i + 1] = kept;
    }
    // The count has to follow the shortened rows; the index array itself is not made smaller.
    result->nnz = kept;
    LOG_DEBUG("Symbolic factorization (DBC) took %f secs.", watch.lap());
    return result;
}

EXPORT smat* gen_symbolic_inv(smat* L) { return new_inverse_pattern(L, Fill::complete); }
EXPORT smat* gen_symbolic_inv_approx(smat* L) { return new_inverse_pattern(L, Fill::one_level); }

} // extern "C"
