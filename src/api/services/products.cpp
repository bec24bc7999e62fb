// Products with a sparse matrix as services of their own.

#include "sparse/product.h"

#include <algorithm>
#include <limits>

#include "api/export.h"
#include "api/services/succeeds.h"
#include "base/vector.h"
#include "sparse/real_diagonal.h"
#include "vextral_services.h"

namespace vx {

namespace {

/// Only the storage counts here, not what else a type means.
MatrixType storage(int type, bool complex)
{
    // Odd types count as general, even ones as symmetric storage. The test is against 0 because -1
    // % 2 is -1 in C++. Complex 4 and -4 become hermitian, while complex 6 becomes
    // complex_symmetric; for real values 2 and -2 are the same.
    if (type % 2 != 0) return complex ? MatrixType::complex_general : MatrixType::real_general;
    if (!complex) return MatrixType::real_symmetric;
    return std::abs(type) == 4 ? MatrixType::hermitian : MatrixType::complex_symmetric;
}

// Holds the caller's pointers without copying what they point to. PRODUCTS fills it by position,
// and seven of the eight members have the same type, so the compiler would not notice if two of
// them changed places.
struct Arguments {
    const int *transposed, *n, *columns, *type, *threads, *ia, *ja;
    const double* a;
};

/// work(product) with the matrix.
template <class Work> void with_product(const Arguments& g, bool complex, Work&& work)
{
    // Matrix and product live only until work returns, so work must not keep a reference to the
    // product. Any nonzero value of transposed asks for the transposed product.
    const RealDiagonal matrix({storage(*g.type, complex), {*g.n, g.ia, g.ja, 1}, g.a});
    Product product(matrix, *g.transposed != 0, *g.threads);
    work(product);
}

/// Fills the result of a product that found no memory: nobody shall take it for one.
void spoil(const Arguments& g, bool complex, double* y)
{
    // The count is widened before multiplying: 50000 rows with 50000 columns make 2.5 billion
    // values, more than an int holds. A complex value counts as two doubles.
    std::fill_n(y, std::int64_t(*g.n) * *g.columns * (complex ? 2 : 1), std::numeric_limits<double>::quiet_NaN());
}

// The routines return no status, so the NaNs from spoil() are the caller's only sign of a failure.
// With n below 1, y stays as it was.
void multiply(const Arguments& g, bool complex, const double* x, double* y)
{
    if (*g.n < 1) return;
    if (!succeeds([&] { with_product(g, complex, [&](Product& product) { product.multiply(*g.columns, x, y); }); })) spoil(g, complex, y);
}

/// r := b - op(A) · x, for symmetric storage also in w; squares: their sum.
void residual(const Arguments& g, bool complex, const double* x, double* r, const double* b, double* w, double* squares)
{
    *squares = 0;
    // An empty system leaves r and w untouched and reports the sum 0 set above.
    if (*g.n < 1) return;
    if (!succeeds([&] { with_product(g, complex, [&](Product& product) { product.residual(*g.columns, x, b, r); }); })) spoil(g, complex, r);
    // Counts doubles over all columns together, so squares is one number for the whole block, not
    // one for each column. A complex entry 3 + 4i adds 9 + 16 = 25. After a failure the sum runs
    // over the NaNs in r.
    const std::int64_t count = std::int64_t(*g.n) * *g.columns * (complex ? 2 : 1);
    *squares = square_norm(count, r);
    // Uses the same even test as storage(). For odd types w is neither read nor written; for even
    // ones it needs as much room as r.
    if (*g.type % 2 == 0) std::copy_n(r, count, w);
}

} // namespace

} // namespace vx

extern "C" {

// Both routines take an unnamed double array after the result that they never use; it only keeps
// its place in the argument list. mvctl is handed on as the number of threads.
#define PRODUCTS(letter, complex)                                                                                              \
    EXPORT void letter##amuxy_vextral_(const int* itrans, const int* n, const int* nrhs, const int* mtype, const int* mvctl,   \
                                       const int* ia, const int* ja, const double* a, const double* x, double* y, double*)     \
    {                                                                                                                          \
        vx::multiply({itrans, n, nrhs, mtype, mvctl, ia, ja, a}, complex, x, y);                                               \
    }                                                                                                                          \
    EXPORT void letter##amuxy_res_vextral_(const int* itrans, const int* n, const int* nrhs, const int* mtype, const int* mvctl,\
                                           const int* ia, const int* ja, const double* a, const double* x, double* r, double*, \
                                           const double* b, double* w, double* s)                                              \
    {                                                                                                                          \
        vx::residual({itrans, n, nrhs, mtype, mvctl, ia, ja, a}, complex, x, r, b, w, s);                                      \
    }
// The empty letter gives the real routines amuxy_vextral_ and amuxy_res_vextral_; c_ gives their
// complex counterparts.
PRODUCTS(, false)
PRODUCTS(c_, true)

} // extern "C"
