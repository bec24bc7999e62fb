// The pivoting kernels for dense blocks as services of their own, for all scalar types.

#include <algorithm>

#include "api/export.h"
#include "api/services/diagonal_lu.h"
#include "api/services/ldl_solve.h"
#include "api/services/panel_lu.h"
#include "api/services/values.h"
#include "dense/complete_lu.h"
#include "vextral_services.h"

namespace vx {

namespace {

/// What callers have in place of T.
template <class T> using Part = Real<T>;

// position is the number of the argument in LAPACK's own list. That list begins with uplo for
// symmetric matrices, so n is the second there.
struct Check { bool illegal; int position; };

/// Sets info and reports the first illegal argument as LAPACK does.
bool refuse(const char* routine, std::initializer_list<Check> checks, int* info)
{
    *info = 0;
    const auto bad = std::find_if(checks.begin(), checks.end(), [](const Check& c) { return c.illegal; });
    if (bad == checks.end()) return false;
    *info = -bad->position;
    report_illegal_argument(routine, bad->position);
    return true;
}

/// Where real types count the signs of their pivots and sum up the logarithm of the determinant. Null: not wanted.
struct Signs { int *positive = nullptr, *negative = nullptr; double* log_determinant = nullptr; };

template <class T> void count(Block<const T> factored, const int* pivot, const Signs& signs)
{
    const auto log = [&](double determinant) {
        if (signs.log_determinant) *signs.log_determinant += std::log(std::abs(determinant));
    };
    // Pivots are 1 × 1 or 2 × 2, told apart by the record in pivot; the first function gets the
    // one sort, the second the other. Counts and logarithm are added to what the caller's
    // variables hold.
    for_each_pivot(pivot, std::min(factored.rows, factored.cols),
        [&](int k) {
            ++*(factored(k, k) > 0 ? signs.positive : signs.negative);
            log(factored(k, k));
        },
        [&](int k) {
            // Bunch-Kaufman pivoting takes a 2 × 2 pivot where its determinant is negative, so it
            // has one eigenvalue of each sign. The pivot (1, 2; 2, 1) has determinant -3 and adds
            // log 3.
            ++*signs.positive;
            ++*signs.negative;
            // For float factors the products are exact in double.
            log(double(factored(k, k)) * factored(k + 1, k + 1) - double(factored(k + 1, k)) * factored(k + 1, k));
        });
}

// Factorizes a symmetric or Hermitian block in place. An illegal argument leaves the block and the
// counters as they are. replaced is added to, not set, so one counter can serve many blocks, and
// the caller has to give it a starting value.
template <class F>
void bunch_kaufman(const char* routine, int n, Part<typename F::Value>* a, int stride, int* pivot, int* replaced, double eps,
                   int* info, const Signs& signs = {})
{
    if (refuse(routine, {{n < 0, 2}, {stride < std::max(1, n), 4}}, info)) return;
    const BlockOf<F> block(values<typename F::Value>(a), n, n, stride);
    *replaced += factorize_ldl<F>(PivotRule::bunch_kaufman, block, pivot, TinyPivot<typename F::Real>(eps));
    // Complex pivots have no order to compare by, so count must not even be compiled for them;
    // their entries pass no counters either.
    if constexpr (!is_complex_value<typename F::Value>) count<typename F::Value>(block, pivot, signs);
}

/// panel > 0: in panels of so many columns.
template <class T>
void diagonal(const char* routine, int panel, int m, int n, Part<T>* a, int stride, int* pivot, int* replaced, double eps,
              int* info, const Signs& signs = {})
{
    if (refuse(routine, {{m < 0, 1}, {n < 0, 2}, {stride < std::max(1, m), 4}}, info)) return;
    const Block<T> block(values<T>(a), m, n, stride);
    const TinyPivot<Real<T>> tiny(eps);
    *replaced += panel > 0 ? diagonal_lu_by_panels(block, panel, pivot, tiny) : diagonal_lu(block, pivot, tiny);
    if constexpr (!is_complex_value<T>) count<T>(block, pivot, signs);
}

// Arguments are not checked here: n below 1 leaves everything but info as it is.
template <class T>
void complete(int n, Part<T>* a, int stride, int* row_pivot, int* column_pivot, int* replaced, double eps, int* info)
{
    *info = 0;
    if (n > 0)
        *replaced += complete_lu<T>({values<T>(a), n, n, stride}, row_pivot, column_pivot, tiny_complete_pivot<Real<T>>(eps));
}

/// Turns a factor of complete() into the inverse. LAPACK checks the arguments and knows row interchanges.
template <class T>
void invert_complete(int n, T* a, int stride, const int* row_pivot, const int* column_pivot, T* work, int work_length, int* info)
{
    if constexpr (is_complex_value<T>) zgetri_(&n, a, &stride, row_pivot, work, &work_length, info);
    else dgetri_(&n, a, &stride, row_pivot, work, &work_length, info);
    // An interchange of columns in the matrix is one of rows in its inverse, so rows j and k are
    // swapped, n values at distance stride. After a failure, or a mere question for the size of
    // work (length -1), a holds no inverse and stays as LAPACK left it.
    if (*info == 0 && work_length != -1) undo(column_pivot, n, [&](int j, int k) { swap(n, a + j, stride, a + k, stride); });
}

// Factorizes a panel of n columns that is spread over two arrays. For m = 5 and n = 2, a is 5 × 2
// and b is 3 × 2, both without gaps between columns, so m must not be below n. Unlike the
// functions above, it sets replaced afresh.
template <class T>
void panel(int n, int m, Part<T>* a, Part<T>* b, int* info, int* row_pivot, int* column_pivot, int* replaced, Real<T> eps)
{
    *info = *replaced = 0;
    TinyPivot<Real<T>> tiny(0);
    // A nonzero eps serves as it stands, both as the threshold and as the size, instead of going
    // through the constructor.
    if (eps != 0) tiny.threshold = tiny.size = eps;
    if (n > 0) *replaced = panel_lu<T>({values<T>(a), m, n, m}, {values<T>(b), m - n, n, m - n}, row_pivot, column_pivot, tiny);
}

// Steps of a solve with a factored block: head, then diagonal, then tail. head_and_diagonal joins
// the first two, so it and tail make a full solve.
enum class Piece { head, head_and_diagonal, diagonal, tail };

template <class F, Piece piece>
void solve(const char* routine, int n, int columns, const Part<typename F::Value>* a, int stride, const int* pivot,
           Part<typename F::Value>* b, int b_stride, int* info)
{
    using T = typename F::Value;
    // LAPACK wants a stride of at least 1 even for an empty matrix.
    const int least = std::max(1, n);
    if (refuse(routine, {{n < 0, 2}, {columns < 0, 3}, {stride < least, 5}, {b_stride < least, 8}}, info)) return;
    const Block<const T> block(values<T>(a), n, n, stride);
    const Block<T> sides(values<T>(b), n, columns, b_stride);
    if (piece == Piece::head || piece == Piece::head_and_diagonal)
        solve_ldl_head<F>(PivotRule::bunch_kaufman, block, pivot, sides);
    if (piece == Piece::diagonal || piece == Piece::head_and_diagonal) solve_ldl_diagonal<F>(block, pivot, sides);
    if (piece == Piece::tail) solve_ldl_tail<F>(PivotRule::bunch_kaufman, block, pivot, sides);
}

/// Takes interchange_columns() back, also where columns overlap.
template <class T> void restore_entries(Block<T> b, const int* pivot)
{
    // Interchanges that share entries do not commute, so rows go in reverse too. With columns one
    // value apart, swapping places 0, 1 and then 1, 2 turns A B C into B C A; swapping 1, 2 first
    // and then 0, 1 leads back to A B C, the other order to C A B.
    undo(pivot, b.cols, [&](int j, int k) {
        for (int i = b.rows; i-- > 0;) std::swap(b(i, j), b(i, k));
    });
}

/// Interchanges of rows first .. last in LAPACK's way: the record is read in steps, backwards when the step is negative.
template <class T> void interchange_rows(int columns, T* a, int stride, int first, int last, const int* pivot, int step)
{
    const Block<T> block(a, 0, columns, stride);
    // A step of 0 means no interchanges, as in LAPACK.
    for (int j = 0; j < (step == 0 ? 0 : columns); ++j) {
        // With a negative step the record of row last lies at (1 - last) * step: last = 3 and step
        // = -2 begin at place 4 and go on to 2 and 0 for rows 2 and 1. With a positive step
        // reading starts at place first - 1, whatever the step is.
        const int* p = pivot + (step > 0 ? first - 1 : std::ptrdiff_t(1 - last) * step);
        for (int i = step > 0 ? first : last; first <= i && i <= last; i += step > 0 ? 1 : -1, p += step)
            std::swap(block(i - 1, j), block(*p - 1, j));
    }
}

} // namespace

} // namespace vx

using namespace vx;

extern "C" {

// The names made by this macro share one signature. log is either logdet or nullptr, so a routine
// without det in its name takes the argument and leaves it alone. npos and nneg must be there,
// since count writes to them without a test for null; the text argument in front is not read.
#define BUNCH_KAUFMAN(name, routine, V, F, log)                                                                                \
    EXPORT void name(const char*, const int* n, V* a, const int* lda, int* ipiv, int* npert, int* npos, int* nneg,             \
                     [[maybe_unused]] double* logdet, const double* eps, int* info)                                            \
    {                                                                                                                          \
        bunch_kaufman<F>(routine, *n, a, *lda, ipiv, npert, *eps, info, {npos, nneg, log});                                    \
    }
BUNCH_KAUFMAN(dsytf2_vextral_, "DSYTF2", double, DoubleField, nullptr)
BUNCH_KAUFMAN(dsytf2det_vextral_, "DSYTF2", double, DoubleField, logdet)
BUNCH_KAUFMAN(ssytf2_vextral_, "SSYTF2", float, FloatField, nullptr)
BUNCH_KAUFMAN(ssytf2det_vextral_, "SSYTF2", float, FloatField, logdet)

#define COMPLEX_BUNCH_KAUFMAN(name, routine, F)                                                                                \
    EXPORT void name(const char*, const int* n, double* a, const int* lda, int* ipiv, int* npert, const double* eps, int* info) \
    {                                                                                                                          \
        bunch_kaufman<F>(routine, *n, a, *lda, ipiv, npert, *eps, info);                                                       \
    }
COMPLEX_BUNCH_KAUFMAN(zsytf2_vextral_, "ZSYTF2", ComplexField)
COMPLEX_BUNCH_KAUFMAN(zhetf2_vextral_, "ZHETF2", HermitianField)

#define SOLVE(name, routine, V, F, piece)                                                                                      \
    EXPORT void name(const char*, const int* n, const int* nrhs, const V* a, const int* lda, const int* ipiv, V* b,            \
                     const int* ldb, int* info)                                                                                \
    {                                                                                                                          \
        solve<F, Piece::piece>(routine, *n, *nrhs, a, *lda, ipiv, b, *ldb, info);                                              \
    }
#define SOLVES(prefix, routine, V, F)                                                                                          \
    SOLVE(prefix##_bklfw_vextral_, routine, V, F, head_and_diagonal)                                                           \
    SOLVE(prefix##_bklfw_noscal_vextral_, routine, V, F, head)                                                                 \
    SOLVE(prefix##_bkl_scal_vextral_, routine, V, F, diagonal)                                                                 \
    SOLVE(prefix##_bklbw_vextral_, routine, V, F, tail)
SOLVES(dsytrs, "DSYTRS", double, DoubleField)
SOLVES(ssytrs, "SSYTRS", float, FloatField)
SOLVES(zsytrs, "ZSYTRS", double, ComplexField)
SOLVES(zhetrs, "ZHETRS", double, HermitianField)

#define DIAGONAL(name, routine, V, panel, log)                                                                                 \
    EXPORT void name(const int* m, const int* n, V* a, const int* lda, int* ipiv, int* npert, int* npos, int* nneg,            \
                     [[maybe_unused]] double* logdet, const double* eps, int* info)                                            \
    {                                                                                                                          \
        diagonal<V>(routine, panel, *m, *n, a, *lda, ipiv, npert, *eps, info, {npos, nneg, log});                              \
    }
DIAGONAL(dgetf2_vextral_, "DGETF2", double, 0, nullptr)
DIAGONAL(dgetf2det_vextral_, "DGETF2", double, 0, logdet)
DIAGONAL(sgetf2_vextral_, "SGETF2", float, 0, nullptr)
DIAGONAL(sgetf2det_vextral_, "SGETF2", float, 0, logdet)
DIAGONAL(sgetrf_p_vextral_, "SGETRF_P", float, 80, nullptr)

EXPORT void zgetf2_vextral_(const int* m, const int* n, double* a, const int* lda, int* ipiv, int* npert, const double* eps,
                            int* info)
{
    diagonal<Complex>("ZGETF2", 0, *m, *n, a, *lda, ipiv, npert, *eps, info);
}

// The rest: V is what callers pass, T the scalar type.

#define COMPLETE(name, V, T)                                                                                                   \
    EXPORT void name(const int* n, V* a, const int* lda, int* ipiv, int* jpiv, int* npert, const double* eps, int* info)       \
    {                                                                                                                          \
        complete<T>(*n, a, *lda, ipiv, jpiv, npert, *eps, info);                                                               \
    }
// In zgetc2 a holds complex numbers as pairs of doubles, while n and lda count whole complex
// numbers.
COMPLETE(dgetc2_vextral_, double, double)
COMPLETE(sgetc2_vextral_, float, float)
COMPLETE(zgetc2_vextral_, double, Complex)

#define INVERT_COMPLETE(name, T)                                                                                               \
    EXPORT void name(const int* n, double* a, const int* lda, const int* ipiv, const int* jpiv, double* work, const int* lwork, int* info) \
    {                                                                                                                          \
        invert_complete(*n, values<T>(a), *lda, ipiv, jpiv, values<T>(work), *lwork, info);                                    \
    }
INVERT_COMPLETE(dgetci_vextral_, double)
INVERT_COMPLETE(zgetci_vextral_, Complex)

EXPORT vextral_complex zdotu_vextral_(const int* n, const double* x, const int* incx, const double* y, const int* incy)
{
    // A negative step starts at the far end, as in BLAS: n = 3 and step = -2 begin at place 4 and
    // go down to 0.
    const auto start = [&](const double* v, int step) {
        return values<Complex>(v) + (step < 0 ? std::ptrdiff_t(1 - *n) * step : 0);
    };
    const Complex *p = start(x, *incx), *q = start(y, *incy);
    Complex sum = 0;
    // Nothing is conjugated: this is the plain product, not the Hermitian one. The wide index
    // keeps i * step out of int. n below 1 gives 0.
    for (std::ptrdiff_t i = 0; i < *n; ++i) sum += p[i * *incx] * q[i * *incy];
    return {sum.real(), sum.imag()};
}

#define PANEL(name, V, T)                                                                                                      \
    EXPORT void name(const int* n, const int* m, V* a, V* b, int* info, int* ipiv, int* jpiv, int* npert, const V* eps)        \
    {                                                                                                                          \
        panel<T>(*n, *m, a, b, info, ipiv, jpiv, npert, *eps);                                                                 \
    }
PANEL(dblocklu_, double, double)
PANEL(sblocklu_, float, float)
PANEL(zblocklu_, double, Complex)

#define COLUMNS(name, V, T, move)                                                                                              \
    EXPORT void name(const int* m, const int* n, V* a, const int* lda, const int* ipiv)                                        \
    {                                                                                                                          \
        if (*m > 0) move<T>({values<T>(a), *m, *n, *lda}, ipiv);                                                               \
    }
COLUMNS(lusp_vextral_, double, double, interchange_columns)
COLUMNS(lusp_32_vextral_, float, float, interchange_columns)
COLUMNS(c_lusp_vextral_, double, Complex, interchange_columns)
COLUMNS(lusp_inverse_vextral_, double, double, restore_columns)
COLUMNS(c_lusp_inverse_vextral_, double, Complex, restore_columns)
ALIAS(luspym_vextral_, lusp_vextral_)
ALIAS(luspym_32_vextral_, lusp_32_vextral_)
ALIAS(c_luspym_vextral_, c_lusp_vextral_)

// Entries of a vector: columns that start one value apart.
#define ENTRIES(name, V, T, move)                                                                                              \
    EXPORT void name(const int* count, const int* n, V* b, const int*, const int* ipiv)                                        \
    {                                                                                                                          \
        if (*count > 0) move<T>({values<T>(b), *count, *n, 1}, ipiv);                                                          \
    }
ENTRIES(luspxmt_vextral_, double, double, interchange_columns)
ENTRIES(luspxmt_32_vextral_, float, float, interchange_columns)
ENTRIES(c_luspxmt_vextral_, double, Complex, interchange_columns)
ENTRIES(luspxm_vextral_, double, double, restore_entries)
ENTRIES(luspxm_32_vextral_, float, float, restore_entries)
ENTRIES(c_luspxm_vextral_, double, Complex, restore_entries)

#define ROWS(name, V, T)                                                                                                       \
    EXPORT void name(const int* n, V* a, const int* lda, const int* k1, const int* k2, const int* ipiv, const int* incx)       \
    {                                                                                                                          \
        interchange_rows(*n, values<T>(a), *lda, *k1, *k2, ipiv, *incx);                                                       \
    }
ROWS(dlaswppa_, double, double)
ROWS(slaswppa_, float, float)
ROWS(zlaswppa_, double, Complex)

} // extern "C"

// Cholesky factorization in place of the triangle that uplo names; the other triangle is not
// touched. Both cases share one loop, which walks the upper triangle by rows as if it were the
// lower one by columns, with the two distances between entries exchanged. For (4, 2; 2, 5) the
// factor is 2, 1, 2, and in the lower case logdet grows by log 4 + log 4 = log 16, the logarithm
// of the determinant. A bad argument is told through info alone.
extern "C" EXPORT void dpotf2_vextral_(const char* uplo, const int* n, double* a, const int* lda, double* logdet, int* info)
{
    const bool lower = *uplo == 'L' || *uplo == 'l';
    *info = !lower && *uplo != 'U' && *uplo != 'u' ? -1 : *n < 0 ? -2 : *lda < std::max(1, *n) ? -4 : 0;
    const std::ptrdiff_t below = lower ? 1 : *lda, beside = lower ? *lda : 1;       // from an entry to the next of its vector, to the next vector
    for (int j = 0; *info == 0 && j < *n; ++j) {
        // Diagonal entry j lies j steps along both distances: for lda = 4 and j = 2 at place 10.
        double* const own = a + j * (below + beside);
        double pivot = *own;
        // Takes off the squares of the factor's entries beside the diagonal, which are final
        // because vectors before j are finished.
        for (int k = 0; k < j; ++k) pivot -= a[j * below + k * beside] * a[j * below + k * beside];
        *own = pivot;
        // Written this way round so that a NaN fails as well. The reduced pivot is left in place
        // and info tells its number from 1, as in LAPACK.
        if (!(pivot > 0)) {
            *info = j + 1;
            return;
        }
        *own = std::sqrt(pivot);
        // pivot is the square of the factor's diagonal entry, so its logarithm needs no doubling.
        if (lower) *logdet += std::log(pivot);
        for (int i = j + 1; i < *n; ++i) {
            double& entry = a[i * below + j * beside];
            for (int k = 0; k < j; ++k) entry -= a[i * below + k * beside] * a[j * below + k * beside];
            entry /= *own;
        }
    }
}
