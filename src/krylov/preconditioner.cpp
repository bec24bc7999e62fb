#include "krylov/preconditioner.h"

#include <algorithm>

#include "base/vector.h"
#include "sparse/adjacency.h"

namespace vx {

namespace {

template <class T> bool lacks_diagonal(const Entries<T>& A)
{
    int found = 0;
    for (int i = 0; i < A.rows.n; ++i) {
        const int *const first = A.rows.index + A.rows.first(i), *const end = A.rows.index + A.rows.end(i);
        found += std::binary_search(first, end, i);
    }
    return found < std::min(A.rows.n, A.columns);
}

} // namespace

void require_entries_inside(const smat& A)
{
    const Rows rows = rows_of(A);
    if (rows.n == 0) return;
    unsigned last = 0;                                  // of the columns
    const bool ordered = rows.start[0] == 0 && std::is_sorted(rows.start, rows.start + rows.n + 1);
    for (int k = 0; ordered && k < rows.entries(); ++k) last = std::max(last, A.ja[k]);
    require(ordered && (rows.entries() == 0 || last < A.n), "Entries of the matrix lie outside. Rows and columns must be numbered from 0.");
    const bool is_whole = A.sym && A.m == A.n && is_mirrored(rows) && without_loops(rows).entries() > 0;
    require(!is_whole, "The matrix has both triangles, but sym says that it has one.");
}

template <class T> void Prepared::convert(unsigned wants, Sparse<T>& own)
{
    const auto take = [&](Sparse<T> made) {
        own = std::move(made);
        record_.sym = own.triangle;
        record_.nnz = unsigned(own.column.size());
        record_.ia = reinterpret_cast<unsigned*>(own.start.data());
        record_.ja = reinterpret_cast<unsigned*>(own.column.data());
        record_.a = reinterpret_cast<double*>(own.value.data());
        record_.linop.data = &record_;
    };
    if (was_untidy_) take(tidied(entries<T>(record_)));
    if ((wants & full) && record_.sym) take(whole(entries<T>(record_)));
    if ((wants & triangle) && !record_.sym) take(upper(entries<T>(record_)));
    if ((wants & diagonal_entries) && lacks_diagonal(entries<T>(record_))) take(with_diagonal(entries<T>(record_)));
}

Prepared::Prepared(const smat& A, unsigned wants) : record_(A)
{
    require(!(wants & real) || !A.is_complex, "This preconditioner takes real matrices only.");
    require(A.m == A.n, "The matrix is not square.");
    require_entries_inside(A);
    const std::size_t numbers = std::size_t(rows_of(A).entries()) * (A.is_complex ? 2 : 1);
    require(A.a || numbers == 0, "The matrix has no values.");
    require(is_finite(std::int64_t(numbers), A.a), "The matrix holds NaN or infinity.");
    was_untidy_ = !is_sorted(rows_of(A), A.sym != 0);
    if (A.is_complex) convert(wants, complex_);
    else convert(wants, real_);
}

namespace {

/// y := slot(x), from a zero y: some classes improve what it holds. Without a preconditioner that is set up, y := x.
void apply_slot(vec* (*precon::*slot)(vec*, precon*, vec*), precon* M, vec x, vec& y)
{
    const bool was_forgotten = M && M->setup && !M->M && !M->A;         // callers' own classes would read a state that isn't there
    if (was_forgotten) report_missing_set_up();
    if (!M || was_forgotten) return copy_values(x, y);
    std::fill_n(y.v, std::size_t(y.n) * (y.is_complex ? 2 : 1), 0);
    const vec* const result = as_caller([&] { return (M->*slot)(&y, M, &x); });
    if (!result) throw Failure(ErrorClass::internal, 0, "The preconditioner failed.");
    if (result->v != y.v) copy_values(*result, y);
}

} // namespace

void precondition(precon* M, vec x, vec& y) { apply_slot(&precon::solve, M, x, y); }

void precondition_transposed(precon* M, vec x, vec& y)
{
    require(has_transposed(M), "Preconditioner doesn't support transposed solution.");
    apply_slot(&precon::solve_trans, M, x, y);
}

} // namespace vx
