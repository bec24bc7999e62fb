#pragma once

#include <complex>
#include <limits>
#include <new>
#include <vector>

#include "base/field.h"
#include "base/owned.h"
#include "sparse/rows.h"
#include "zema.h"

namespace vx {

/// A matrix that somebody else holds, numbered from 0 with ascending columns. Of a symmetric one the upper triangle may stand for both;
/// nothing is conjugated.
template <class T> struct Entries {
    Rows rows;
    int columns = 0;
    bool triangle = false;
    const T* values = nullptr;      // not there: structure only

    /// visit(i, j, value) for the stored entries, row by row.
    template <class Visit> void each(Visit&& visit) const
    {
        for (int i = 0; i < rows.n; ++i)
            for (int k = rows.first(i), end = rows.end(i); k < end; ++k) visit(i, rows.index[k], values[k]);
    }
};

/// A matrix that owns its entries.
template <class T> struct Sparse {
    int columns = 0;
    bool triangle = false;
    std::vector<int> start{0};
    LargeVector<int> column;
    LargeVector<T> value;

    int rows() const { return int(start.size()) - 1; }
    operator Rows() const { return {rows(), start.data(), column.data(), 0}; }
    operator Entries<T>() const { return {*this, columns, triangle, value.data()}; }
    /// In the row that is being made.
    void add(int j, T x)
    {
        column.push_back(j);
        value.push_back(x);
    }
};

/// All entries of a row were added.
template <class T> void end_row(Sparse<T>& A)
{
    if (A.column.size() > std::size_t(std::numeric_limits<int>::max())) throw std::bad_alloc();
    A.start.push_back(int(A.column.size()));
}

/// Functions that read or change values end the process when a record has only the structure.
template <class Record> void require_values(const Record& A) { DEMAND(A.a || A.ia[A.m] == A.ia[0], "A->a != NULL"); }

// Records as the algorithms see them. A complex record has std::complex values.

inline Rows rows_of(const smat& A)
{
    return {int(A.m), reinterpret_cast<const int*>(A.ia), reinterpret_cast<const int*>(A.ja), 0};
}

/// As the direct solver sees matrices.
inline Matrix matrix_of(const smat& A)
{
    require_values(A);
    const MatrixType types[] = {MatrixType::real_general, MatrixType::real_symmetric, MatrixType::complex_general,
                                MatrixType::complex_symmetric};
    return {types[2 * (A.is_complex != 0) + (A.sym != 0)], rows_of(A), A.a};
}

template <class T> Entries<T> entries(const smat& A)
{
    require_values(A);
    return {rows_of(A), int(A.n), A.sym != 0, reinterpret_cast<const T*>(A.a)};
}

template <class T> std::span<T> values(vec& x) { return {reinterpret_cast<T*>(x.v), x.n}; }
template <class T> std::span<const T> values(const vec& x) { return {reinterpret_cast<const T*>(x.v), x.n}; }

/// Runs work<T>() with the numbers of a record: the only switch between real and complex ones.
template <class Work> decltype(auto) with_values(bool is_complex, Work&& work)
{
    return is_complex ? work.template operator()<Complex>() : work.template operator()<double>();
}

} // namespace vx
