/*
 * Computes b - A x with about twice the digits of a double, and improves x column by column so
 * that the residual shrinks. The overload for Matrix picks the number type and hands its arrays to
 * the template, which keeps one long sum per row and rounds only at the end. balance_roundings()
 * expects r to belong to x and changes both together.
 */
#include "sparse/huge_solutions.h"

#include <algorithm>
#include <cmath>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/vector.h"
#include "sparse/algebra.h"

namespace vx {

namespace {

/// A sum with twice the digits of a double.
struct LongSum {
    double sum, rest = 0;

    LongSum(double start) : sum(start) {}
    operator double() const { return sum + rest; }
    void subtract(double a, double x)
    {
        // `taken` is what really left the sum, so rest collects the rounding errors of the
        // difference and, by fma, of the product. From 1, subtracting 1e-20 leaves sum 1 and rest
        // -1e-20; subtracting 1 then gives -1e-20, not 0. Reordering these terms algebraically
        // would cancel them.
        const double product = a * x, before = std::exchange(sum, sum - product), taken = before - sum;
        rest += (before - (sum + taken)) + (taken - product) - std::fma(a, x, -product);
    }
};

struct ComplexLongSum {
    LongSum real, imag;

    ComplexLongSum(Complex start) : real(start.real()), imag(start.imag()) {}
    operator Complex() const { return {real, imag}; }
    void subtract(Complex a, Complex x)
    {
        real.subtract(a.real(), x.real());
        // The product of the imaginary parts enters the real part negatively, hence the sign.
        real.subtract(-a.imag(), x.imag());
        imag.subtract(a.real(), x.imag());
        imag.subtract(a.imag(), x.real());
    }
};

} // namespace

template <class T>
void find_exact_residual(const Entries<T>& A, std::span<const T> x, std::span<const T> b, std::span<T> r, bool transposed, bool hermitian)
{
    // The sums start as a copy of b, and r is written after the last read, so r may share memory
    // with b or x.
    std::vector<std::conditional_t<is_complex_value<T>, ComplexLongSum, LongSum>> sums(b.begin(), b.end());
    for (int i = 0; i < A.rows.n; ++i)
        for (int k = A.rows.first(i), end = A.rows.end(i); k < end; ++k) {
            const int j = A.rows.column(k);
            const T value = A.values[k];
            transposed ? sums[j].subtract(value, x[i]) : sums[i].subtract(value, x[j]);
            // A stored entry off the diagonal also acts as its mirror image (j, i); the diagonal
            // must count once.
            if (A.triangle && i != j) sums[j].subtract(hermitian ? conjugate(value) : value, x[i]);
        }
    std::ranges::copy(sums, r.begin());
}

void find_exact_residual(const Matrix& matrix, bool transposed, const double* x, const double* b, double* r)
{
    // The argument only carries the type.
    const auto find = [&]<class T>(T) {
        const Entries<T> A{matrix.rows, matrix.rows.n, is_symmetric(matrix.type), reinterpret_cast<const T*>(matrix.values)};
        const auto vector = [&](const double* v) { return std::span(reinterpret_cast<const T*>(v), A.columns); };
        // In a triangle the flag must not get through: both updates of an entry would go to row j
        // and none to row i.
        find_exact_residual<T>(A, vector(x), vector(b), {reinterpret_cast<T*>(r), std::size_t(A.columns)}, transposed && !A.triangle, is_hermitian(matrix.type));
    };
    is_complex(matrix.type) ? find(Complex()) : find(double());
}

template <class T> void balance_roundings(const Entries<T>& A, std::span<T> x, std::span<T> r)
{
    // Row j of this lists column j of A; for a symmetric matrix the two are the same.
    const Sparse<T> columns = A.triangle ? whole(A) : transposed(A);
    for (int j = 0; j < columns.rows(); ++j) {
        const int first = columns.start[j], end = columns.start[j + 1];
        T common = 0;
        double square = 0;
        for (int k = first; k < end; ++k) {
            // Least squares along one column: for column (1, 2) and r = (3, 1), common and square
            // are both 5, x[j] grows by 1 and r becomes (2, -1), orthogonal to the column. Later
            // columns see the new r.
            common += conjugate(columns.value[k]) * r[columns.column[k]];
            square += std::norm(columns.value[k]);
        }
        // Skips empty or zero columns, and squares that underflow, overflow or are NaN.
        if (!std::isnormal(square)) continue;
        // The change is measured after rounding, so that r follows the x that is stored: a step of
        // 1 on 1e20 changes neither.
        const T before = std::exchange(x[j], x[j] + common / square), change = x[j] - before;
        for (int k = first; change != T(0) && k < end; ++k) r[columns.column[k]] -= columns.value[k] * change;
    }
}

#define VX_FOR(T)                                                                                                              \
    template void find_exact_residual(const Entries<T>&, std::span<const T>, std::span<const T>, std::span<T>, bool, bool);    \
    template void balance_roundings(const Entries<T>&, std::span<T>, std::span<T>);
VX_FOR(double)
VX_FOR(Complex)

} // namespace vx
