#pragma once

#include <memory>
#include <new>
#include <span>
#include <string>
#include <vector>

#include "base/owned.h"
#include "base/traps.h"
#include "sparse/arrange.h"
#include "sparse/checks.h"
#include "sparse/entries.h"
#include "vextral_records.h"

namespace vx {

/// Runs work; when memory is lacking, returns 0 or NULL instead.
template <class Work> auto unless_out_of_memory(Work&& work) noexcept -> decltype(work())
{
    const NoTraps none;
    try {
        return work();
    } catch (const std::bad_alloc&) {
        return decltype(work())();
    }
}

/// Lists the calls that led here on standard output.
void print_stack();

/// Tells on standard output that memory is lacking, from where it was asked for, and ends the process with exit code 7.
[[noreturn]] void end_without_memory(const char* line = "ERROR during memory allocation!");

/// Runs work. The functions on records in zema.h promise never to return without memory: this is where they end.
template <class Work> auto or_end(Work&& work) noexcept -> decltype(work())
{
    const NoTraps none;
    try {
        return work();
    } catch (const std::bad_alloc&) {
        end_without_memory();
    }
}

/// Ends the process for a record that is NULL without memory.
template <class Record> Record* or_end(Record* made)
{
    if (!made) end_without_memory();
    return made;
}

// New records for callers. Nothing is lost when these throw std::bad_alloc.

vec* new_vector(std::size_t n, bool is_complex);            // zeros
perm* new_permutation(std::size_t n);                       // zeros
bitvec* new_bits(unsigned n);                               // all clear
perm* new_permutation(const std::vector<int>& entries);
template <class T> vec* new_vector(const std::vector<T>& values)
{
    vec* const result = new_vector(values.size(), is_complex_value<T>);
    std::copy(values.begin(), values.end(), reinterpret_cast<T*>(result->v));
    return result;
}

/// Ends the process when a vector of the caller can't take n entries.
inline void require_room(const vec* dst, std::size_t n) { DEMAND(std::max(dst->n, dst->n_alloc) >= n, "dst->n >= src->n"); }

/// The result vector of a function: the caller's, or a new one with zeros. Without memory the process ends.
vec* result_or_new(vec* result, std::size_t n, bool is_complex);
/// The result vector with the entries of x, for which there must be room. A complex vector does not fit into a real one, which stays as it is.
vec* copy_to(vec* result, const vec& x);

/// Row starts of 0, and no arrays for entries.
smat* new_matrix(unsigned m, unsigned n, bool triangle, bool is_complex);
/// Room for nnz entries, with row starts of 0; parts: doubles for each value, 0 for the structure alone.
smat* new_matrix(unsigned m, unsigned n, std::size_t nnz, bool triangle, bool is_complex, int parts);
/// The same with these rows.
smat* new_matrix(std::span<const int> start, std::span<const int> column, unsigned columns, bool triangle, bool is_complex, int parts);
template <class T> smat* new_matrix(const Sparse<T>& from);
/// Rows that were made from those of A; the values follow.
smat* new_matrix(const Arranged& rows, const smat& A, unsigned columns, bool triangle);
smat* new_copy(const smat& A, bool with_values = true);
smat* new_transposed(const smat& A);

/// Cuts a square matrix into nb x nb blocks of the given sizes, row after row; NULL for empty ones.
void split(const smat& A, unsigned nb, const unsigned* sizes, smat** blocks);

/// Room for another number of entries; the first ones are kept.
void resize(smat* A, unsigned nnz);

/// Ends the life of a matrix, if there is one.
void release(smat* A);
struct ReleaseMatrix { void operator()(smat* A) const { release(A); } };
using OwnedMatrix = std::unique_ptr<smat, ReleaseMatrix>;

/// The value of entry (i, j), also where its mirror image is stored; NULL: there is none.
const double* find_value(const smat& A, unsigned i, unsigned j);

/// Whether a symmetric matrix has no entries below the diagonal; else the log tells of them.
bool is_upper(bool symmetric, const Unchecked& A);
/// Tells the log how many columns are wrong, behind a message about the first one that is out of order. Returns whether there are none.
bool report(const ColumnFaults& faults, const Unchecked& A);

/// Gives a record the contents of another one, which is released.
void replace(smat* A, smat* by);

/// How many cycles there are of each length, in words.
std::string lengths(const permcycle* cycles);

inline Rows rows_of(const ZEMAVXTR_smat& A)
{
    return {int(A.m), reinterpret_cast<const int*>(A.ia), reinterpret_cast<const int*>(A.ja), 0};
}

} // namespace vx
