#include "krylov/preconditioner.h"

#include <algorithm>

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
    if ((wants & full) && record_.sym) take(whole(entries<T>(record_)));
    if ((wants & triangle) && !record_.sym) take(upper(entries<T>(record_)));
    if ((wants & diagonal_entries) && lacks_diagonal(entries<T>(record_))) take(with_diagonal(entries<T>(record_)));
}

Prepared::Prepared(const smat& A, unsigned wants) : record_(A)
{
    if ((wants & real) && A.is_complex) throw Failure(ErrorClass::input, 0, "This preconditioner takes real matrices only.");
    if (A.m != A.n) throw Failure(ErrorClass::input, 0, "The matrix is not square.");
    if (A.is_complex) convert(wants, complex_);
    else convert(wants, real_);
}

template <class T> void precondition(precon* M, std::span<const T> x, std::span<T> y)
{
    if (!M) {
        std::copy(x.begin(), x.end(), y.begin());
        return;
    }
    std::fill(y.begin(), y.end(), T());
    vec from = view(x), to = view(y);
    if (!M->solve(&to, M, &from)) throw Failure(ErrorClass::memory, 0, "The preconditioner failed.");
}

template <class T> void precondition_transposed(precon* M, std::span<const T> x, std::span<T> y)
{
    if (!M) return precondition(M, x, y);
    std::fill(y.begin(), y.end(), T());
    vec from = view(x), to = view(y);
    if (!M->solve_trans || !M->solve_trans(&to, M, &from))
        throw Failure(ErrorClass::input, 0, "Preconditioner doesn't support transposed solution.");
}

template void precondition(precon*, std::span<const double>, std::span<double>);
template void precondition(precon*, std::span<const Complex>, std::span<Complex>);
template void precondition_transposed(precon*, std::span<const double>, std::span<double>);
template void precondition_transposed(precon*, std::span<const Complex>, std::span<Complex>);

} // namespace vx
