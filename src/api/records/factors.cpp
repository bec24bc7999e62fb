// Factors in three parts: L by columns, the diagonal, and U by rows.

#include <cstdio>
#include <vector>

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"
#include "base/log.h"
#include "krylov/preconditioner.h"
#include "sparse/algebra.h"
#include "sparse/triangular.h"

using namespace vx;

namespace {

/// The parts of a factor; the diagonal has 0 where there is no entry.
template <class T> ldu* new_split(const smat& A, bool lower_only)
{
    auto result = allocated<ldu>();
    // Row j of the stored matrix is column j of L, so whoever reads it must swap the two indices,
    // as new_joined and ldu_print do.
    result->L = new_matrix(strict_lower_by_columns(rows_of(A), int(A.n)), A, A.m, false);
    // With lower_only neither U nor D is built here, so such a record suits only part 1 of
    // ldu_to_smat.
    if (lower_only) return result.release();
    result->U = new_matrix(strict_upper(rows_of(A)), A, A.n, false);
    result->D = new_vector(diagonal(entries<T>(A)));
    return result.release();
}

/// The entries of several parts, which are numbered one after the other.
template <class T> class Collected {
public:
    void add(int row, int column, T value)
    {
        // The place notes the number its value is about to get, so it must be recorded before the
        // value is pushed.
        places_.push_back({row, column, int(values_.size())});
        values_.push_back(value);
    }

    Sparse<T> as_matrix(int n) const
    {
        // n comes from the last part that was added. An entry of another part beyond that order
        // would fall outside the rows that arrange sets up.
        for (const Placed& place : places_) DEMAND(place.row < n && place.column < n, "all parts have the same order");
        Arranged rows = arrange(n, n, places_);
        Sparse<T> result{n, false, std::move(rows.start), std::move(rows.column), {}};
        // Values follow their places through the source numbers. With L(1,0) = 5 and the diagonal
        // 2, 3, values_ is 5, 2, 3; row 0 takes number 1, and row 1 takes numbers 0 and 2.
        for (const int source : rows.source) result.value.push_back(values_[source]);
        return result;
    }

private:
    std::vector<Placed> places_;
    std::vector<T> values_;
};

// The bits of parts choose what is joined: 1 for L, 2 for the diagonal, 4 for U, so 7 joins all
// three. With none of them n stays 0 and the result is an empty matrix. Each chosen part must be
// there.
template <class T> smat* new_joined(const ldu* f, unsigned parts)
{
    Collected<T> all;
    int n = 0;
    if (parts & 1) {
        n = int(f->L->m);
        // The row index of the stored L is the column j, hence the swap when it is added.
        entries<T>(*f->L).each([&](int j, int i, T value) { all.add(i, j, value); });
    }
    if (parts & 2) {
        n = int(f->D->n);
        // Every diagonal place becomes an entry, also where the value is 0.
        for (int i = 0; i < n; ++i) all.add(i, i, values<T>(*f->D)[i]);
    }
    if (parts & 4) {
        n = int(f->U->m);
        entries<T>(*f->U).each([&](int i, int j, T value) { all.add(i, j, value); });
    }
    return new_matrix(all.as_matrix(n));
}

/// x := solve(b), where solve<T>(x) works in place.
template <class Solve> void solve_copy(const ldu* f, vec* x, const vec* b, Solve&& solve)
{
    REQUIRE(f->L->m == f->L->n);
    // Both vectors may be longer than the factor; only the first m entries are read and written.
    REQUIRE(x->n >= f->L->m);
    REQUIRE(b->n >= f->L->m);
    // The kind of L decides for all: the diagonal and both vectors are read as the same T, so they
    // must hold values of that kind.
    with_values(f->L->is_complex, [&]<class T>() {
        const std::span<T> to = values<T>(*x).first(f->L->m);
        // The solvers work in place, so b is copied first. When x and b share their values, the
        // copy is left out and b is overwritten.
        if (x->v != b->v) std::copy_n(values<T>(*b).begin(), to.size(), to.begin());
        solve(entries<T>(*f->L), reinterpret_cast<const T*>(f->D->v), to);
    });
}

void print_entry(const smat* A, unsigned i, unsigned j)
{
    // A missing matrix and a missing entry both print as 0.
    const double* const value = A ? find_value(*A, i, j) : nullptr;
    std::printf("% 1.2e ", value ? *value : 0);
}

} // namespace

extern "C" {

EXPORT ldu* ldu_new(void)
{
    return or_end([] { return allocated<ldu>().release(); });
}

EXPORT ldu* ldu_new_dim(unsigned n, unsigned m, unsigned nnz)
{
    // L and U get the two dimensions in opposite order, since one is stored by columns and the
    // other by rows. Each gets the same nnz.
    return or_end([&] {
        auto f = allocated<ldu>();
        *f = {new_matrix(m, n, nnz, false, false, 1), new_matrix(n, m, nnz, false, false, 1), new_vector(n, false)};
        return f.release();
    });
}

EXPORT void ldu_free(ldu* f)
{
    // The parts go first because their pointers are read from the record, which is freed last.
    if (!f) return;
    release(f->L);
    release(f->U);
    release_vector(f->D);
    std::free(f);
}

EXPORT ldu* smat_to_ldu(smat* A, unsigned lower_only)
{
    const log::Timed timed("Conversion", "Converting CSR -> LDU");
    REQUIRE(A->sym == 0);
    return or_end([&] { return with_values(A->is_complex, [&]<class T>() { return new_split<T>(*A, lower_only); }); });
}

EXPORT smat* ldu_to_smat(ldu* f, unsigned parts)
{
    // The diagonal tells the kind of values if there is one, otherwise L does, which lets a record
    // without a diagonal be converted too.
    const bool is_complex = f->D ? f->D->is_complex : f->L && f->L->is_complex;
    return or_end([&] { return with_values(is_complex, [&]<class T>() { return new_joined<T>(f, parts); }); });
}

EXPORT void ldu_fw_bw_solve_ldu(ldu* f, vec* x, vec* b)
{
    // Only the second sweep gets d, so the diagonal takes effect there and the first sweep works
    // with ones.
    solve_copy(f, x, b, [&]<class T>(const Entries<T>& L, const T* d, std::span<T> x) {
        solve_unit_lower(L, x);
        solve_upper(entries<T>(*f->U), d, x);
    });
}

EXPORT void ldu_fw_bw_solve_ldlt(ldu* f, vec* x, vec* b)
{
    // The entries of L serve both sweeps, so f->U is not read and need not be there.
    solve_copy(f, x, b, []<class T>(const Entries<T>& L, const T* d, std::span<T> x) {
        solve_unit_lower(L, x);
        solve_diagonal_and_unit_upper(L, d, x);
    });
}
ALIAS(ldu_fw_bw_solve_ldlt_V1, ldu_fw_bw_solve_ldlt)

EXPORT void ldu_fw_bw_solve_udut(ldu* f, vec* x, vec* b)
{
    // Both sweeps get d, unlike in the LDLT solve. The triangle S is taken from f->L here as well.
    solve_copy(f, x, b, []<class T>(const Entries<T>& S, const T* d, std::span<T> x) {
        solve_lower_over_diagonal(S, d, x);
        solve_upper(S, d, x);
    });
}

EXPORT void ldu_print(ldu* f)
{
    constexpr unsigned width = 10;
    // Larger factors print nothing at all.
    if (f->L->m > 40) return;
    // Columns come in blocks of 10, each with all rows: 25 columns give 0 to 9, 10 to 19 and 20 to
    // 24.
    for (unsigned first = 0; first < f->L->n; first += width) {
        for (unsigned i = 0; i < f->L->m; ++i) {
            for (unsigned j = first; j < std::min(first + width, f->L->n); ++j) {
                // The bracket marks the diagonal. Left of it L is asked for (j, i), since its
                // stored rows are columns of the factor.
                if (j == i) std::printf("% 1.2e]", f->D->v[i]);
                else if (j < i) print_entry(f->L, j, i);
                else print_entry(f->U, i, j);
            }
            std::printf("\n");
        }
        std::printf("\n");
    }
}

} // extern "C"
