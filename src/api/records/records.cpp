/*
 * Makes, copies, resizes and frees the records that callers hold through plain pointers. New
 * records and arrays stay in owning pointers while further memory is asked for, and only then go
 * to the caller. The makers of matrices build on each other: one sets the shape, the row starts
 * and the operator, the next adds room for entries, the others fill in rows and values. Releasing
 * uses std::free, so arrays put into a record must come from a matching allocator. A new matrix
 * carries a pointer to itself in its operator, which copying and replacing have to set anew.
 */
#include "api/records/records.h"

#include <execinfo.h>

#include <cstdio>
#include <limits>

#include "api/records/matrices.h"
#include "zema.h"

namespace vx {

void print_stack()
{
    void* frames[16];
    const int count = backtrace(frames, 16);
    std::printf("Obtained %d stack frames.\n", count);
    // The frames go straight to descriptor 1, past the buffer of stdio; without the flush they
    // could appear before the heading.
    std::fflush(stdout);
    backtrace_symbols_fd(frames, count, 1);     // needs no memory
}

void end_without_memory(const char* line)
{
    std::printf("%s\n", line);
    print_stack();
    std::exit(7);
}

vec* new_vector(std::size_t n, bool is_complex)
{
    auto result = allocated<vec>();
    *result = {unsigned(n), allocated<double>(n * (is_complex ? 2 : 1)).release(), unsigned(n), is_complex};
    return result.release();
}

perm* new_permutation(std::size_t n)
{
    auto result = allocated<perm>();
    *result = {unsigned(n), allocated<int>(n).release()};
    return result.release();
}

perm* new_permutation(const std::vector<int>& entries)
{
    perm* const result = new_permutation(entries.size());
    std::copy(entries.begin(), entries.end(), result->p);
    return result;
}

bitvec* new_bits(unsigned n)
{
    // Rounds up: 32 bits need 1 word, 33 need 2.
    const unsigned words = n / 32 + (n % 32 != 0);
    auto result = allocated<bitvec>();
    *result = {n, words, 1, allocated<unsigned>(words).release()};
    return result.release();
}

vec* result_or_new(vec* result, std::size_t n, bool is_complex)
{
    return result ? result : or_end([&] { return new_vector(n, is_complex); });
}

vec* copy_to(vec* result, const vec& x)
{
    result = result_or_new(result, x.n, x.is_complex);
    require_room(result, x.n);
    // Equal kinds are copied as plain doubles, two for each complex entry. Real entries that go
    // into a complex vector get imaginary parts of 0.
    if (!x.is_complex == !result->is_complex) std::copy_n(x.v, std::size_t(x.n) * (x.is_complex ? 2 : 1), result->v);
    else if (result->is_complex) std::copy_n(x.v, x.n, values<Complex>(*result).begin());
    return result;
}

smat* new_matrix(unsigned m, unsigned n, bool triangle, bool is_complex)
{
    auto result = allocated<smat>();
    result->m = m;
    result->n = n;
    result->sym = triangle;
    result->is_complex = is_complex;
    result->ia = allocated<unsigned>(std::size_t(m) + 1).release();
    const auto as_slot = [](auto* function) { return reinterpret_cast<decltype(linop::vecmul)>(function); };
    // data points to the record itself, so the operator's functions receive this matrix as their
    // first argument.
    result->linop = {0x25109500, m, n, result.get(), "new_mat", as_slot(smat_gemv), as_slot(smat_gemv_trans)};
    return result.release();
}

smat* new_matrix(unsigned m, unsigned n, std::size_t nnz, bool triangle, bool is_complex, int parts)
{
    // The record keeps the count as unsigned, so a larger one is treated like lacking memory
    // instead of being cut off.
    if (nnz > std::numeric_limits<unsigned>::max()) throw std::bad_alloc();
    // Both arrays come before the record: if its allocation throws, their owners still free them.
    // The extra element keeps the request above zero for an empty matrix.
    auto ja = allocated<unsigned>(nnz + 1);
    auto a = parts > 0 ? allocated<double>(nnz * std::size_t(parts) + 1) : nullptr;
    smat* const result = new_matrix(m, n, triangle, is_complex);
    result->nnz = unsigned(nnz);
    result->ja = ja.release();
    result->a = a.release();
    return result;
}

smat* new_matrix(std::span<const int> start, std::span<const int> column, unsigned columns, bool triangle, bool is_complex, int parts)
{
    smat* const result = new_matrix(unsigned(start.size()) - 1, columns, column.size(), triangle, is_complex, parts);
    std::ranges::copy(start, result->ia);
    std::ranges::copy(column, result->ja);
    return result;
}

template <class T> smat* new_matrix(const Sparse<T>& from)
{
    constexpr int parts = is_complex_value<T> ? 2 : 1;
    // Columns without values mean a structure alone, which gets no array for values; a matrix with
    // no entries at all still gets one.
    smat* const result = new_matrix(from.start, from.column, unsigned(from.columns), from.triangle, is_complex_value<T>,
                                    from.value.empty() && !from.column.empty() ? 0 : parts);
    std::copy(from.value.begin(), from.value.end(), reinterpret_cast<T*>(result->a));
    return result;
}

template smat* new_matrix(const Sparse<double>&);
template smat* new_matrix(const Sparse<Complex>&);

smat* new_matrix(const Arranged& rows, const smat& A, unsigned columns, bool triangle)
{
    const int size = parts(A);
    smat* const result = new_matrix(rows.start, rows.column, columns, triangle, A.is_complex && size > 0, size);
    gather(rows, A.a, size, result->a);
    return result;
}

smat* new_copy(const smat& A, bool with_values)
{
    const int size = with_values ? parts(A) : 0;
    smat* const result = new_matrix(A.m, A.n, A.nnz, A.sym, with_values && A.is_complex, size);
    std::copy_n(A.ia, std::size_t(A.m) + 1, result->ia);
    std::copy_n(A.ja, A.nnz, result->ja);
    std::copy_n(A.a, std::size_t(A.nnz) * size, result->a);
    result->sym = A.sym;
    // Takes over whatever functions A's operator has, but they must work on the copy, so data is
    // set anew.
    result->linop = A.linop;
    result->linop.data = result;
    return result;
}

const double* find_value(const smat& A, unsigned i, unsigned j)
{
    // Symmetric matrices are looked up in the upper triangle: (2, 1) is found as (1, 2). The
    // binary search below needs ascending columns within the row.
    if (A.sym && i > j) std::swap(i, j);
    const unsigned* const end = A.ja + A.ia[i + 1];
    const unsigned* const found = std::lower_bound<const unsigned*>(A.ja + A.ia[i], end, j);
    return A.a && found != end && *found == j ? A.a + std::size_t(found - A.ja) * parts(A) : nullptr;
}

smat* new_transposed(const smat& A)
{
    return A.sym ? new_copy(A) : new_matrix(transpose(rows_of(A), int(A.n)), A, A.m, false);
}

namespace {

void release_arrays(smat* A)
{
    std::free(A->ia);
    std::free(A->ja);
    std::free(A->a);
}

} // namespace

void resize(smat* A, unsigned nnz)
{
    resize(A->ja, nnz);
    if (A->a || nnz == 0) resize(A->a, nnz > 0 ? std::size_t(nnz) * (A->is_complex ? 2 : 1) : 2);
    // ia stays as it is: the caller must see to it that ia[m] agrees with nnz.
    A->nnz = nnz;
}

void release(smat* A)
{
    if (A) release_arrays(A);
    std::free(A);
}

void replace(smat* A, smat* by)
{
    // by must be another record that shares no arrays with A, as A's are freed first. A keeps its
    // address, so pointers to it stay valid.
    release_arrays(A);
    *A = *by;
    if (A->linop.data == by) A->linop.data = A;
    // Only the shell goes: the arrays now belong to A.
    std::free(by);
}

} // namespace vx
