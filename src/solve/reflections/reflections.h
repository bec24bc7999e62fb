#pragma once

#include "base/vectorized.h"
#include "dense/blas.h"

namespace vx {

/// vᴴ·x
template <class T> VECTORIZED T inner_product(const T* v, const T* x, int count)
{
    if constexpr (is_complex_value<T>) {
        const double *const a = reinterpret_cast<const double*>(v), *const b = reinterpret_cast<const double*>(x);
        double real = 0, imaginary = 0;
        #pragma omp simd reduction(+ : real, imaginary)
        for (int i = 0; i < count; ++i) {
            real += a[2 * i] * b[2 * i] + a[2 * i + 1] * b[2 * i + 1];
            imaginary += a[2 * i] * b[2 * i + 1] - a[2 * i + 1] * b[2 * i];
        }
        return {real, imaginary};
    } else {
        T sum = 0;
        #pragma omp simd reduction(+ : sum)
        for (int i = 0; i < count; ++i) sum += v[i] * x[i];
        return sum;
    }
}

/// x := x - f·v
template <class T> VECTORIZED void subtract(T f, const T* v, T* x, int count)
{
    for (int i = 0; i < count; ++i) x[i] -= f * v[i];
}

/// Some reflections H = I - factor·v·vᴴ at once: H₁·H₂···Hₖ = I - v·t·vᴴ, where t is an upper triangle (R. Schreiber, C. Van Loan, A
/// storage-efficient WY representation for products of Householder transformations, 1989). Each column of v begins with a 1 on its diagonal.
template <class T> struct Reflections {
    int first = 0;                      // row of what they are applied to
    Block<T> v;
    T* factor = nullptr;
    Block<T> t;                         // not there where products would take longer

    static constexpr int few = 3, small = 500;          // columns of x, entries of v
    static bool are_worth_products(int rows, int count) { return rows * std::int64_t(count) > small; }

    /// x := H₁·H₂···Hₖ·x, or its adjoint. x: all rows. room: for 2·k·columns numbers.
    void apply(bool adjoint, Block<T> x, T* room) const
    {
        const int count = v.cols;
        if (count == 0 || x.cols == 0) return;
        if (x.cols <= few || t.empty()) {
            for (int j = 0; j < x.cols; ++j)
                for (int k = 0; k < count; ++k) reflect(adjoint ? k : count - 1 - k, x.column(j) + first);
            return;
        }
        const Block<T> part = x.part(first, 0, v.rows, x.cols);
        const Block<T> sums(room, count, x.cols, count), products(room + std::ptrdiff_t(count) * x.cols, count, x.cols, count);
        gemm('C', 'N', 1, v, part, 0, sums);
        gemm(adjoint ? 'C' : 'N', 'N', 1, t, sums, 0, products);
        gemm('N', 'N', -1, v, products, 1, part);
    }

    /// Those from number k on.
    Reflections from(int k) const
    {
        const int count = v.cols - k;
        return {first + k, v.part(k, k, v.rows - k, count), factor + k, t.empty() ? t : t.part(k, k, count, count)};
    }

private:
    void reflect(int k, T* x) const
    {
        const T* const own = v.column(k) + k;
        subtract(factor[k] * inner_product(own, x + k, v.rows - k), own, x + k, v.rows - k);
    }
};

} // namespace vx
