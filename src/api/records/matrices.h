#pragma once

#include <cmath>

#include "api/records/records.h"
#include "sparse/arrange.h"
#include "sparse/checks.h"

namespace vx {

// What both records of matrices have in common: they name their fields alike.

/// Another length for an array of malloc(), whose first elements are kept. Throws std::bad_alloc and changes nothing.
template <class T> void resize(T*& array, std::size_t count)
{
    void* const room = std::realloc(array, std::max<std::size_t>(count, 1) * sizeof(T));
    if (!room) throw std::bad_alloc();
    array = static_cast<T*>(room);
}

/// How many doubles each value takes; 0: there are none. A matrix without entries may still get some that have values.
template <class Matrix> int parts(const Matrix& A) { return !A.a && A.nnz > 0 ? 0 : A.is_complex ? 2 : 1; }

/// The modulus of value k.
template <class Matrix> double modulus(const Matrix& A, std::size_t k)
{
    return A.is_complex ? std::hypot(A.a[2 * k], A.a[2 * k + 1]) : std::abs(A.a[k]);
}

template <class Matrix> Unchecked unchecked(const Matrix& A) { return {A.m, A.n, A.nnz, A.ia, A.ja}; }

/// The values of arranged entries, taken from where these come from; to holds zeros for new ones.
inline void gather(const Arranged& arranged, const double* from, int parts, double* to)
{
    for (const std::ptrdiff_t source : arranged.source) {
        if (source >= 0) std::copy_n(from + source * parts, parts, to);
        to += parts;
    }
}

inline Owned<double> gathered(const Arranged& arranged, const double* from, int parts)
{
    auto result = allocated<double>(arranged.source.size() * parts);
    gather(arranged, from, parts, result.get());
    return result;
}

/// Gives a matrix other rows and, with parts > 0, values, which come from its own or those given. Without memory, throws and changes
/// nothing.
template <class Matrix> void assign(Matrix* A, const Arranged& by, int parts, const double* values = nullptr)
{
    auto a = parts > 0 ? gathered(by, values ? values : A->a, parts) : nullptr;
    auto ja = allocated<unsigned>(by.column.size());
    std::copy(by.column.begin(), by.column.end(), ja.get());
    const unsigned rows = unsigned(by.start.size()) - 1;
    if (rows > A->m) {
        auto ia = allocated<unsigned>(std::size_t(rows) + 1);
        std::free(A->ia);
        A->ia = ia.release();
    }
    std::copy(by.start.begin(), by.start.end(), A->ia);
    A->m = rows;
    A->nnz = unsigned(by.column.size());
    std::free(A->ja);
    A->ja = ja.release();
    if (parts == 0) return;
    std::free(A->a);
    A->a = a.release();
}

/// Adds up neighbouring entries of equal columns and tells found(i, kept, removed) about each: the numbers of both entries. The
/// entries that are left lie in front.
template <class Matrix, class Found> void merge_repeated(Matrix* A, Found&& found)
{
    const int size = parts(*A);
    unsigned kept = 0;
    for (unsigned i = 0, k = 0; i < A->m; ++i) {
        const unsigned first = kept, end = A->ia[i + 1];
        for (; k < end; ++k) {
            const bool repeated = kept > first && A->ja[kept - 1] == A->ja[k];
            if (!repeated) A->ja[kept++] = A->ja[k];
            double* to = A->a + std::size_t(kept - 1) * size;
            for (int t = 0; t < size; ++t) to[t] = (repeated ? to[t] : 0) + A->a[std::size_t(k) * size + t];
            if (repeated) found(i, kept - 1, k);
        }
        A->ia[i + 1] = kept;
    }
    A->nnz = kept;
}

/// Index arrays that count from 1 count from 0 afterwards. These two change them in place.
template <class Matrix> void to_c_indexing(Matrix* mat)
{
    REQUIRE(mat->ia[0] == 1);
    for (unsigned i = 0; i <= mat->m; ++i) --mat->ia[i];
    for (unsigned k = 0; k < mat->ia[mat->m]; ++k) --mat->ja[k];
    DEMAND(mat->nnz == mat->ia[mat->m], "(pint) mat->nnz == mat->ia[mat->m]");
}

template <class Matrix> void to_fortran_indexing(Matrix* mat)
{
    REQUIRE(mat->ia[0] == 0);
    for (unsigned k = 0; k < mat->ia[mat->m]; ++k) ++mat->ja[k];
    for (unsigned i = 0; i <= mat->m; ++i) ++mat->ia[i];
    DEMAND(mat->nnz == mat->ia[mat->m] - 1, "(pint) mat->nnz == mat->ia[mat->m]-1");
}

/// Sorts row i by its columns. Without values only these are moved.
template <class Matrix> void sort_row(Matrix* mat, unsigned i, bool values)
{
    const unsigned first = mat->ia[i];
    const int size = values ? parts(*mat) : 0;
    sort_row(mat->ja + first, mat->a + std::size_t(first) * size, size, int(mat->ia[i + 1] - first));
}

/// a(i,j) := a(i,j) factor(i,j)
template <class Matrix, class Factor> void scale(Matrix* mat, Factor&& factor)
{
    const int size = parts(*mat);
    for (unsigned i = 0; i < mat->m; ++i)
        for (std::size_t k = mat->ia[i]; k < mat->ia[i + 1]; ++k) {
            const double by = factor(i, mat->ja[k]);
            for (int t = 0; t < size; ++t) mat->a[k * size + t] *= by;
        }
}

/// The columns of A, which is not owned.
template <class Index, class Matrix> Index* new_column_index(Matrix* A)
{
    REQUIRE(A != NULL);
    const Arranged columns = transpose(rows_of(*A), int(A->n));
    const auto unsigned_copy = [](const auto& from) {
        return copied(reinterpret_cast<const unsigned*>(from.data()), from.size());
    };
    auto index = allocated<Index>();
    auto start = unsigned_copy(columns.start), rows_of_entries = unsigned_copy(columns.column), places = unsigned_copy(columns.source);
    *index = {A, start.release(), rows_of_entries.release(), places.release()};
    return index.release();
}

template <class Index> void free_column_index(Index* index)
{
    if (!index) return;
    std::free(index->col_start);
    std::free(index->row_ind);
    std::free(index->pos);
    std::free(index);
}

} // namespace vx
