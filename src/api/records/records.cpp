#include "api/records/records.h"

#include <execinfo.h>

#include <cstdio>
#include <limits>

#include "zema.h"

namespace vx {

void end_without_memory(const char* line)
{
    std::printf("%s\n", line);
    void* frames[16];
    const int count = backtrace(frames, 16);
    std::printf("Obtained %d stack frames.\n", count);
    std::fflush(stdout);
    backtrace_symbols_fd(frames, count, 1);     // needs no memory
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

smat* new_matrix(unsigned m, unsigned n, std::size_t nnz, bool triangle, bool is_complex, int parts)
{
    if (nnz > std::numeric_limits<unsigned>::max()) throw std::bad_alloc();
    auto result = allocated<smat>();
    auto ia = allocated<unsigned>(std::size_t(m) + 1);
    auto ja = allocated<unsigned>(nnz + 1);
    auto a = parts > 0 ? allocated<double>(nnz * std::size_t(parts) + 1) : nullptr;
    result->m = m;
    result->n = n;
    result->nnz = unsigned(nnz);
    result->sym = triangle;
    result->is_complex = is_complex;
    result->ia = ia.release();
    result->ja = ja.release();
    result->a = a.release();
    result->linop = {0x25109500, m, n, result.get(), "new_mat", nullptr, nullptr};
    return result.release();
}

template <class T> smat* new_matrix(const Sparse<T>& from)
{
    constexpr int parts = is_complex_value<T> ? 2 : 1;
    smat* const result = new_matrix(unsigned(from.rows()), unsigned(from.columns), from.column.size(), from.triangle,
                                    is_complex_value<T>, from.value.empty() && !from.column.empty() ? 0 : parts);
    std::copy(from.start.begin(), from.start.end(), result->ia);
    std::copy(from.column.begin(), from.column.end(), result->ja);
    std::copy(from.value.begin(), from.value.end(), reinterpret_cast<T*>(result->a));
    return result;
}

template smat* new_matrix(const Sparse<double>&);
template smat* new_matrix(const Sparse<Complex>&);

void replace(smat* A, smat* by)
{
    std::free(A->ia);
    std::free(A->ja);
    std::free(A->a);
    *A = *by;
    if (A->linop.data == by) A->linop.data = A;
    std::free(by);
}

} // namespace vx
