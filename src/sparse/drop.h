#pragma once

#include <span>

#include "sparse/entries.h"

namespace vx {

/// A matrix whose entries change where they lie. Those that are kept move to the front, the row starts follow.
template <class T> struct Editable {
    int rows = 0;
    int *start = nullptr, *column = nullptr;
    T* value = nullptr;                 // not there: structure only
};

template <class T> Editable<T> editable(smat& A)
{
    return {int(A.m), reinterpret_cast<int*>(A.ia), reinterpret_cast<int*>(A.ja), reinterpret_cast<T*>(A.a)};
}

/// Keeps the entries for which keep(i, k) holds, k being their number. Returns how many are left.
template <class T, class Keep> int retain(const Editable<T>& A, Keep&& keep)
{
    int kept = 0;
    for (int i = 0, k = 0; i < A.rows; ++i) {
        for (const int end = A.start[i + 1]; k < end; ++k) {
            if (!keep(i, k)) continue;
            A.column[kept] = A.column[k];
            if (A.value) A.value[kept] = A.value[k];
            ++kept;
        }
        A.start[i + 1] = kept;
    }
    return kept;
}

// Small entries beside the diagonal go. These are there for double and Complex and return how many entries are left.

/// Drops entries with |a(i,j)| <= t.
template <class T> int drop_up_to(const Editable<T>& A, double t);

/// Drops entries with |a(i,j)|² < t |a(i,i)| |a(j,j)|. With `compensate` the diagonal of their row takes them in, so that row sums stay.
template <class T> int drop_against_diagonal(const Editable<T>& A, double t, bool compensate);

/// Drops such entries of a matrix that owns them; its diagonal stays as it is.
template <class T> void drop_against_diagonal(Sparse<T>& A, double t)
{
    const int left = drop_against_diagonal(Editable<T>{A.rows(), A.start.data(), A.column.data(), A.value.data()}, t, false);
    A.column.resize(left);
    A.value.resize(left);
}

/// Drops such entries of a symmetric matrix, from its upper triangle; the diagonal changes so that A w stays. Nothing is dropped where w is 0.
template <class T> int drop_keeping_product(const Editable<T>& A, double t, std::span<const T> w);

} // namespace vx
