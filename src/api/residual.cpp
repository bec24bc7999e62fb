// Measures a solution: y = op(A) · x and the norms of b and of y - b.

#include <algorithm>
#include <cmath>
#include <limits>

#include "api/export.h"
#include "base/threads.h"
#include "base/traps.h"
#include "base/vector.h"
#include "sparse/product.h"
#include "sparse/real_diagonal.h"
#include "vextral.h"
#include "vextral_services.h"

namespace vx {

namespace {

/// The types that only the residual knows: A is real_general or complex_general, but transposed.
constexpr int real_transposed = 111, complex_transposed = 131;

bool is_transposed(int type) { return type == real_transposed || type == complex_transposed; }
// Maps 111 to 11 and 131 to 13, so that the matrix is checked and read as its untransposed type;
// other numbers pass through.
int plain(int type) { return type == real_transposed ? 11 : type == complex_transposed ? 13 : type; }
// is_known comes first, because a number that is no matrix type must not reach is_complex.
bool is_of_kind(int type, bool complex) { return is_known(plain(type)) && is_complex(MatrixType(plain(type))) == complex; }

struct Norms {
    double residual = 0, right_side = 0;
};

/// √Σ value(i)²
template <class Value> double norm_of(std::int64_t count, const Value& value)
{
    // The squares are taken after a division by unit: 1e200 squared is beyond double, while with
    // unit = 1e200 it counts as 1.
    const auto squares = [&](double unit) {
        return sum(count, [&, unit](std::int64_t i) { const double v = value(i) / unit; return v * v; });
    };
    // A NaN is passed over here, as std::max keeps its first argument when the comparison fails;
    // its square in the sum is still NaN.
    const auto largest = [&] {
        double result = 0;
        for (std::int64_t i = 0; i < count; ++i) result = std::max(result, std::abs(value(i)));
        return result;
    };
    return root_of_squares(squares, largest);
}

/// Types of the other kind count as a matrix without entries.
Norms measure(bool complex, int type, const Rows& rows, const double* a, const double* b, const double* x, double* y)
{
    if (rows.n < 1) return {};
    // Complex vectors are taken as twice as many doubles, n = 3 as 6; the sum of squares is the
    // same as over the absolute values.
    const std::int64_t count = std::int64_t(rows.n) * (complex ? 2 : 1);
    if (is_of_kind(type, complex)) {
        const RealDiagonal matrix({MatrixType(plain(type)), rows, a});
        Product(matrix, is_transposed(type), allowed_threads()).multiply(1, x, y);
    } else {
        // With y = 0 the residual becomes the norm of b.
        for_each_index(count, [=](std::int64_t i) { y[i] = 0; });
    }
    return {norm_of(count, [=](std::int64_t i) { return y[i] - b[i]; }),
            norm_of(count, [=](std::int64_t i) { return b[i]; })};
}

/// There is no error word: without memory the norms are no numbers.
void measure(bool complex, int type, const Rows& rows, const double* a, const double* b, const double* x, double* y,
             double* residual, double* right_side)
{
    const NoTraps none;
    Norms norms;
    // Exceptions must not leave through the extern "C" entries, so they end here; y may be partly
    // written by then.
    try {
        norms = measure(complex, type, rows, a, b, x, y);
    } catch (...) {
        norms.residual = norms.right_side = std::numeric_limits<double>::quiet_NaN();
    }
    *residual = norms.residual;
    *right_side = norms.right_side;
}

} // namespace

} // namespace vx

extern "C" {

EXPORT void vextral_residual_r_(const int* type, const int* n, const double* a, const int* ia, const int* ja, const double* b,
                                const double* x, double* y, double* residual, double* right_side)
{
    vx::measure(false, *type, {*n, ia, ja, 1}, a, b, x, y, residual, right_side);
}

EXPORT void vextral_residual_c_(const int* type, const int* n, const double* a, const int* ia, const int* ja, const double* b,
                                const double* x, double* y, double* residual, double* right_side)
{
    vx::measure(true, *type, {*n, ia, ja, 1}, a, b, x, y, residual, right_side);
}

// right_side comes before residual here, the other way round than in the two entries above, and
// the calls below put them in the order of those. A type that is of neither kind gives two zeros
// and leaves y untouched.
EXPORT void vextral_residual(const int* type, const int* n, const double* a, const int* ia, const int* ja, const double* b,
                             const double* x, double* y, double* right_side, double* residual)
{
    *residual = *right_side = 0;
    if (vx::is_of_kind(*type, false)) vextral_residual_r_(type, n, a, ia, ja, b, x, y, residual, right_side);
    else if (vx::is_of_kind(*type, true)) vextral_residual_c_(type, n, a, ia, ja, b, x, y, residual, right_side);
}

} // extern "C"

TYPED_SPELLINGS(vextral_residual, VEXTRAL_RESIDUAL)
ALIAS(vextral_residual_f_, vextral_residual)
