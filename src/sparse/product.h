#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

#include "base/buffer.h"
#include "sparse/rows.h"

namespace vx {

/// Rows whose entries add to other rows of a result.
struct RowPart {
    int first, end;
    int low, high;          // the rows they add to: low .. high-1
    std::size_t sums = 0;   // where the part's own sums begin
};

/// How well a column of x solves its system.
struct Fit {
    double backward = 0;            // the largest |b - A·x| in relation to |b| + |A|·|x|, row by row; infinite for NaN
    double residual = 0;            // the largest modulus of b - A·x
    double right_side = 0;          // and of b
    double terms = 0;               // and of |b| + |A|·|x|
};

/// Multiplies with a sparse matrix on several threads. The results have the same bits for every number of threads.
///
/// Full rows are gathered, each by one thread. Where entries add to other rows (triangles, transposed products), the rows are cut
/// into parts, as their shape tells, with sums of their own, which are then added up in order. Made once for many products with the
/// same matrix, whose values may change meanwhile; one object serves one thread at a time.
class Product {
public:
    /// The transposition is not conjugated; symmetric and Hermitian types ignore it and have nothing below the diagonal.
    Product(const Matrix& matrix, bool transposed, int threads);

    /// y := op(A) · x for `columns` vectors of n values each, complex ones as pairs. y must not overlap x.
    void multiply(int columns, const double* x, double* y) { apply(columns, x, nullptr, y); }

    /// r := b - op(A) · x. r may be b.
    void residual(int columns, const double* x, const double* b, double* r) { apply(columns, x, b, r); }

    /// The residual, and how well each column fits, for hardly more time. sizes: null or gets |b| + |A|·|x|, n real numbers a column.
    void residual(int columns, const double* x, const double* b, double* r, Fit* fits, double* sizes = nullptr)
    {
        std::fill_n(fits, columns, Fit());
        apply(columns, x, b, r, fits, sizes);
    }
    void compare(int columns, const double* x, const double* b, Fit* fits) { residual(columns, x, b, nullptr, fits); }

    /// |op(A)| · v for n real numbers.
    std::vector<double> sums_of_moduli(const std::vector<double>& v);

private:
    void apply(int columns, const double* x, const double* b, double* y, Fit* fits = nullptr, double* sizes = nullptr);
    template <class F, bool measured> void apply_as(int columns, const double* x, const double* b, double* y, Fit* fits, double* sizes);

    Matrix matrix_;
    int threads_;                   // at most; the caller may allow fewer at each call
    std::vector<RowPart> parts_;    // none: rows are gathered
    int usual_length_;              // most rows have at least so many entries: 1, 5 or 17
    std::size_t sums_ = 0;          // of all parts, for one column
    Scratch scratch_;
};

} // namespace vx
