#pragma once

#include <new>

#include "base/owned.h"
#include "sparse/entries.h"
#include "vextral_records.h"

namespace vx {

/// Runs work; when memory is lacking, returns 0 or NULL instead.
template <class Work> auto unless_out_of_memory(Work&& work) noexcept -> decltype(work())
{
    try {
        return work();
    } catch (const std::bad_alloc&) {
        return decltype(work())();
    }
}

/// Tells on standard output that memory is lacking, from where it was asked for, and ends the process with exit code 7.
[[noreturn]] void end_without_memory(const char* line = "ERROR during memory allocation!");

/// Runs work. The functions on records in zema.h promise never to return without memory: this is where they end.
template <class Work> auto or_end(Work&& work) noexcept -> decltype(work())
{
    try {
        return work();
    } catch (const std::bad_alloc&) {
        end_without_memory();
    }
}

// New records for callers. Nothing is lost when these throw std::bad_alloc.

vec* new_vector(std::size_t n, bool is_complex);            // zeros
perm* new_permutation(std::size_t n);                       // zeros
/// Room for nnz entries, with row starts of 0; parts: doubles for each value, 0 for the structure alone.
smat* new_matrix(unsigned m, unsigned n, std::size_t nnz, bool triangle, bool is_complex, int parts);
template <class T> smat* new_matrix(const Sparse<T>& from);

/// Gives a record the contents of another one, which is released.
void replace(smat* A, smat* by);

inline Rows rows_of(const ZEMAVXTR_smat* mat)
{
    return {int(mat->m), reinterpret_cast<const int*>(mat->ia), reinterpret_cast<const int*>(mat->ja), 0};
}

} // namespace vx
