#include "sparse/algebra.h"

#include <algorithm>
#include <cmath>

#include "base/vector.h"
#include "sparse/arrange.h"
#include "sparse/combine.h"
#include "sparse/elementwise.h"
#include "sparse/fetch.h"
#include "sparse/permutation.h"

namespace vx {

namespace {

/// alpha t + beta y; with beta = 0 y does not count.
INLINE double combined(double t, double alpha, double y, double beta) { return beta == 0 ? alpha * t : std::fma(y, beta, alpha * t); }
INLINE Complex combined(Complex t, double alpha, Complex y, double beta)
{
    return {combined(t.real(), alpha, y.real(), beta), combined(t.imag(), alpha, y.imag(), beta)};
}

template <class T> VECTORIZED void multiply_rows(const Entries<T>& A, const T* x, T* y, double alpha, double beta)
{
    for (int i = 0; i < A.rows.n; ++i) {
        T sum{};
        for (int k = A.rows.first(i), end = A.rows.end(i); k < end; ++k) sum = add_product(A.values[k], x[A.rows.index[k]], sum);
        y[i] = combined(sum, alpha, y[i], beta);
    }
}

/// y := A x for a triangle with nothing further behind the diagonal than `reach`; returns x·y. Row i is complete when all rows before it have added
/// what they have in its column. Zeros are written to y just before they are needed: they would have left the fast memory.
template <class T> VECTORIZED T multiply_triangle(const Entries<T>& A, const T* x, T* y, int reach)
{
    constexpr int rows_at_once = 512;
    const int n = A.rows.n;
    T product{};
    for (int begin = 0, clear = 0; begin < n; begin += rows_at_once) {
        const int stop = std::min(begin + rows_at_once, n);
        for (const int reached = reach < n - stop ? stop + reach : n; clear < reached; ++clear) y[clear] = T();
        T part{};
        for (int i = begin; i < stop; ++i) {
            T sum = y[i];
            const T own = x[i];
            const int first = A.rows.first(i);
            fetch_later_rows(A.values + first, A.rows.index + first);
            for (int k = first, end = A.rows.end(i); k < end; ++k) {
                const int j = A.rows.index[k];
                sum = add_product(A.values[k], x[j], sum);
                y[j] = add_product(A.values[k], own, y[j]);         // that of the diagonal entry is replaced below
            }
            y[i] = sum;
            part = add_product(own, sum, part);
        }
        product += part;
    }
    return product;
}

template <class T> VECTORIZED void add_columns(const Entries<T>& A, const T* x, T* y, double alpha)
{
    for (int i = 0; i < A.rows.n; ++i) {
        const T own = alpha * x[i];
        for (int k = A.rows.first(i), end = A.rows.end(i); k < end; ++k) {
            T& to = y[A.rows.index[k]];
            to = add_product(A.values[k], own, to);
        }
    }
}

/// y := beta y, without a look at y when beta is 0.
template <class T> void scale(std::span<T> y, double beta)
{
    if (beta == 0) std::fill(y.begin(), y.end(), T());
    else if (beta != 1)
        for (T& value : y) value *= beta;
}

/// The columns and the places of the values are given; the values follow.
template <class T> Sparse<T> gathered(Arranged arranged, const Entries<T>& from, int columns, bool triangle)
{
    Sparse<T> result{columns, triangle, std::move(arranged.start), std::move(arranged.column), {}};
    if (!from.values && from.rows.entries() > 0) return result;       // a matrix without entries may have no array either
    result.value.reserve(arranged.source.size());
    for (const int source : arranged.source) result.value.push_back(source >= 0 ? from.values[source] : T());
    return result;
}

/// The entries that keep(i, j) chooses.
template <class T, class Keep> Sparse<T> chosen(const Entries<T>& A, bool triangle, Keep&& keep)
{
    Sparse<T> result;
    result.columns = A.columns;
    result.triangle = triangle;
    for (int i = 0; i < A.rows.n; ++i) {
        for (int k = A.rows.first(i); k < A.rows.end(i); ++k) {
            const int j = A.rows.index[k];
            if (!keep(i, j)) continue;
            result.column.push_back(j);
            if (A.values) result.value.push_back(A.values[k]);
        }
        end_row(result);
    }
    return result;
}

} // namespace

int reach(const Rows& rows)
{
    int result = 0;
    for (int i = 0; i < rows.n; ++i)
        for (int k = rows.first(i), end = rows.end(i); k < end; ++k) result = std::max(result, rows.column(k) - i);
    return result;
}

int longest_row(const Rows& rows)
{
    int longest = 0;
    for (int i = 0; i < rows.n; ++i) longest = std::max(longest, rows.end(i) - rows.first(i));
    return longest;
}

template <class T> void multiply(const Entries<T>& A, std::span<const T> x, std::span<T> y, double alpha, double beta)
{
    if (!A.triangle) return multiply_rows(A, x.data(), y.data(), alpha, beta);
    LargeVector<T> own(beta != 0 ? y.size() : 0);
    const std::span<T> sums = beta != 0 ? own : y;
    multiply_triangle(A, x.data(), sums.data(), A.rows.n);
    if (beta != 0 || alpha != 1)
        for (std::size_t i = 0; i < y.size(); ++i) y[i] = combined(sums[i], alpha, y[i], beta);
}

template <class T> T multiply_and_dot(const Entries<T>& A, std::span<const T> x, std::span<T> y, int reach)
{
    if (A.triangle) return multiply_triangle(A, x.data(), y.data(), reach);
    multiply(A, x, y);
    return dot(std::int64_t(x.size()), x.data(), y.data());
}

template <class T> void multiply_transposed(const Entries<T>& A, std::span<const T> x, std::span<T> y, double alpha, double beta)
{
    if (A.triangle) return multiply(A, x, y, alpha, beta);
    scale(y, beta);
    add_columns(A, x.data(), y.data(), alpha);
}

template <class T> Sparse<T> copy(const Entries<T>& A)
{
    return chosen(A, A.triangle, [](int, int) { return true; });
}

template <class T> Sparse<T> sorted_copy(const Rows& rows, bool triangle, const T* values)
{
    Sparse<T> result{rows.n, triangle, {}, {}, {}};
    result.start.reserve(rows.n + 1);
    result.column.reserve(rows.entries());
    for (int i = 0; i <= rows.n; ++i) result.start.push_back(rows.start[i] - rows.base);
    for (int k = 0; k < rows.entries(); ++k) result.column.push_back(rows.column(k));
    result.value.assign(values, values + rows.entries());
    for (int i = 0; i < rows.n; ++i) {
        const int first = result.start[i], count = result.start[i + 1] - first;
        if (std::is_sorted(result.column.begin() + first, result.column.begin() + first + count)) continue;
        sort_row(reinterpret_cast<unsigned*>(result.column.data()) + first, reinterpret_cast<double*>(result.value.data() + first),
                 sizeof(T) / sizeof(double), count);
    }
    return result;
}

template <class T> Sparse<T> tidied(const Entries<T>& A)
{
    std::vector<int> same = identity(A.rows.n);
    const Sparse<T> sorted = permuted(A, same);
    return summed<T>(A.rows.n, A.columns, A.triangle, [&](int i, auto&& add) {
        for (int k = sorted.start[i]; k < sorted.start[i + 1]; ++k) add(sorted.column[k], sorted.value[k]);
    });
}

template <class T> Sparse<T> transposed(const Entries<T>& A)
{
    if (A.triangle) return copy(A);
    return gathered(transpose(A.rows, A.columns), A, A.rows.n, false);
}

template <class T> Sparse<T> whole(const Entries<T>& A)
{
    if (!A.triangle) return copy(A);
    return gathered(expand_triangle(A.rows), A, A.columns, false);
}

template <class T> Sparse<T> upper(const Entries<T>& A)
{
    return chosen(A, true, [](int i, int j) { return j >= i; });
}

template <class T> Sparse<T> submatrix(const Entries<T>& A, int r0, int r1, int c0, int c1)
{
    return gathered(window(A.rows, r0, r1, c0, c1), A, c1 - c0, false);
}

template <class T> Sparse<T> diagonalized(const Entries<T>& A, int leading)
{
    return chosen(A, A.triangle, [=](int i, int j) { return i == j || i >= leading || j >= leading; });
}

template <class T> Sparse<T> with_diagonal(const Entries<T>& A)
{
    return gathered(complete_diagonal(A.rows, A.columns), A, A.columns, A.triangle);
}

template <class T> Sparse<T> permuted(const Entries<T>& A, std::span<const int> to)
{
    return gathered(permute(A.rows, to, A.triangle), A, A.columns, A.triangle);
}

std::vector<int> product_starts(const Rows& A, const Rows& B, int columns)
{
    std::vector<int> start(std::size_t(A.n) + 1), seen(columns, -1);
    std::int64_t count = 0;
    for (int i = 0; i < A.n; ++i) {
        for (int k = A.first(i); k < A.end(i); ++k)
            for (int l = B.first(A.index[k]), end = B.end(A.index[k]); l < end; ++l) {
                int& last = seen[B.index[l]];
                count += last != i;
                last = i;
            }
        if (count > std::numeric_limits<int>::max()) throw std::bad_alloc();
        start[i + 1] = int(count);
    }
    return start;
}

template <class T> void fill_product(const Entries<T>& A, const Entries<T>& B, const std::vector<int>& start, int* column, T* value)
{
    std::vector<int> seen(B.columns, -1);
    std::vector<T> sums(B.columns);         // of this row
    for (int i = 0; i < A.rows.n; ++i) {
        int* end = column + start[i];
        for (int k = A.rows.first(i); k < A.rows.end(i); ++k) {
            const T factor = A.values[k];
            const int row = A.rows.index[k];
            for (int l = B.rows.first(row), last = B.rows.end(row); l < last; ++l) {
                const int j = B.rows.index[l];
                const T term = factor * B.values[l];
                if (seen[j] == i) sums[j] += term;
                else {
                    seen[j] = i;
                    sums[j] = term;
                    *end++ = j;
                }
            }
        }
        std::sort(column + start[i], end);
        for (int k = start[i]; k < start[i + 1]; ++k) value[k] = sums[column[k]];
    }
}

template <class T> Sparse<T> product(const Entries<T>& A, const Entries<T>& B)
{
    Sparse<T> result{B.columns, false, product_starts(A.rows, B.rows, B.columns), {}, {}};
    result.column.resize(result.start.back());
    result.value.resize(result.start.back());
    fill_product(A, B, result.start, result.column.data(), result.value.data());
    return result;
}

template <class T> Sparse<T> sum(const Entries<T>& A, double alpha, const Entries<T>& B, double beta)
{
    Sparse<T> result;
    result.columns = A.columns;
    result.triangle = A.triangle;
    result.column.reserve(std::size_t(A.rows.entries()) + B.rows.entries());
    result.value.reserve(result.column.capacity());
    for (int i = 0; i < A.rows.n; ++i) {
        int k = A.rows.first(i), l = B.rows.first(i);
        const int A_end = A.rows.end(i), B_end = B.rows.end(i);
        while (k < A_end || l < B_end) {
            const int j = k < A_end ? A.rows.index[k] : A.columns, other = l < B_end ? B.rows.index[l] : A.columns;
            if (j < other) result.add(j, alpha * A.values[k++]);
            else if (other < j) result.add(other, beta * B.values[l++]);
            else result.add(j, alpha * A.values[k++] + beta * B.values[l++]);
        }
        end_row(result);
    }
    return result;
}

template <class T> Sparse<T> condensed(const Entries<T>& A, int size)
{
    const auto larger = [](T one, T other) { return std::abs(one) > std::abs(other) ? one : other; };
    const auto row_of = [&](int block, auto&& add) {
        for (int k = A.rows.first(block * size), end = A.rows.end(block * size + size - 1); k < end; ++k)
            if (A.values[k] != T()) add(A.rows.index[k] / size, A.values[k]);
    };
    return combined_rows<T>(A.rows.n / size, A.columns / size, A.triangle, row_of, larger);
}

template <class T> int constraints(const Entries<T>& A)
{
    for (int i = 0; i + 1 < A.rows.n; ++i) {
        const int last = A.rows.end(i) - 1;
        if (last < A.rows.first(i) || A.rows.index[last] < i || std::abs(A.values[last]) > 1e-8) continue;
        if (last == A.rows.first(i) || A.rows.index[last - 1] < i) return A.rows.n - i;
    }
    return 0;
}

template <class T> std::vector<T> diagonal(const Entries<T>& A)
{
    std::vector<T> result(A.rows.n);
    const int* const column = A.rows.index;
    for (int i = 0; i < A.rows.n; ++i) {
        const int first = A.rows.first(i), next = int(std::upper_bound(column + first, column + A.rows.end(i), i) - column);
        if (next > first && column[next - 1] == i) result[i] = A.values[next - 1];
    }
    return result;
}

template <class T> void jacobi_step(const Entries<T>& A, std::span<const T> b, double omega, std::span<T> x)
{
    std::vector<T> others(x.size()), own(x.size());         // (A - D) x and D
    A.each([&](int i, int j, T value) {
        if (i == j) own[i] = value;
        else others[i] += value * x[j];
        if (A.triangle && i != j) others[j] += value * x[i];
    });
    for (std::size_t i = 0; i < x.size(); ++i)
        if (own[i] != T()) x[i] = omega * (b[i] - others[i]) / own[i] + (1 - omega) * x[i];
}

Sparse<double> real_form(const Entries<Complex>& A, bool symmetric)
{
    Sparse<double> result;
    result.columns = 2 * A.columns;
    const auto add_row = [&](int i, int shift, auto&& part) {
        for (int k = A.rows.first(i); k < A.rows.end(i); ++k)
            result.add(A.rows.index[k] + shift, part(A.values[k]));
    };
    const double sign = symmetric ? 1 : -1;
    for (int i = 0; i < A.rows.n; ++i) {
        add_row(i, 0, [](Complex z) { return z.real(); });
        add_row(i, A.columns, [=](Complex z) { return sign * z.imag(); });
        end_row(result);
    }
    for (int i = 0; i < A.rows.n; ++i) {
        add_row(i, 0, [](Complex z) { return z.imag(); });
        add_row(i, A.columns, [=](Complex z) { return -sign * z.real(); });
        end_row(result);
    }
    return result;
}

Sparse<Complex> complex_form(const Entries<double>& A)
{
    const int n = A.columns / 2;
    return summed<Complex>(A.rows.n / 2, n, A.triangle, [&](int i, auto&& add) {
        for (int k = A.rows.first(i); k < A.rows.end(i); ++k) {
            const int j = A.rows.index[k];
            if (j < n) add(j, A.values[k]);
            else add(j - n, Complex(0, -A.values[k]));
        }
    });
}

#define VX_FOR(T)                                                                                                              \
    template void multiply(const Entries<T>&, std::span<const T>, std::span<T>, double, double);                               \
    template T multiply_and_dot(const Entries<T>&, std::span<const T>, std::span<T>, int);                                     \
    template void multiply_transposed(const Entries<T>&, std::span<const T>, std::span<T>, double, double);                    \
    template Sparse<T> copy(const Entries<T>&);                                                                                \
    template Sparse<T> sorted_copy(const Rows&, bool, const T*);                                                               \
    template Sparse<T> tidied(const Entries<T>&);                                                                              \
    template Sparse<T> transposed(const Entries<T>&);                                                                          \
    template Sparse<T> whole(const Entries<T>&);                                                                               \
    template Sparse<T> upper(const Entries<T>&);                                                                               \
    template Sparse<T> submatrix(const Entries<T>&, int, int, int, int);                                                       \
    template Sparse<T> diagonalized(const Entries<T>&, int);                                                                   \
    template Sparse<T> with_diagonal(const Entries<T>&);                                                                       \
    template Sparse<T> permuted(const Entries<T>&, std::span<const int>);                                                      \
    template void fill_product(const Entries<T>&, const Entries<T>&, const std::vector<int>&, int*, T*);                       \
    template Sparse<T> product(const Entries<T>&, const Entries<T>&);                                                          \
    template Sparse<T> sum(const Entries<T>&, double, const Entries<T>&, double);                                              \
    template Sparse<T> condensed(const Entries<T>&, int);                                                                      \
    template int constraints(const Entries<T>&);                                                                               \
    template std::vector<T> diagonal(const Entries<T>&);                                                                       \
    template void jacobi_step(const Entries<T>&, std::span<const T>, double, std::span<T>);
VX_FOR(double)
VX_FOR(Complex)
#undef VX_FOR

} // namespace vx
