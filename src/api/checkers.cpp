// Tests that callers may run on a matrix and its right-hand sides before they hand them to the solver.

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>

#include "api/export.h"
#include "base/error.h"
#include "base/field.h"
#include "sparse/real_diagonal.h"
#include "vextral.h"

namespace vx {

namespace {

/// What was found, with a text that takes up to two numbers.
struct Fault {
    // Zero stands for no fault, so a default-made Fault{} is the value that a test returns when it
    // passes.
    int code = 0;
    // Used as a printf format with two int arguments, so it may hold at most two %d and no other
    // conversions. Texts with fewer are fine, as printf ignores surplus arguments.
    const char* text = nullptr;
    int first = 0, second = 0;

    // Lets a caller write if (const Fault fault = ...) return fault; and so pass on the first
    // fault found.
    explicit operator bool() const { return code != 0; }
};

/// Says it on standard error, behind a prefix; returns the code.
int report(const Fault& fault, const char* prefix)
{
    // An empty Fault has a null text, so this return must come before the printing.
    if (!fault) return 0;
    std::fputs(prefix, stderr);
    std::fprintf(stderr, fault.text, fault.first, fault.second);
    std::fputs("\n", stderr);
    return fault.code;
}

// Keeps overwriting the row it found, so the last offending row is reported: with rows 2 and 5 out
// of order, the message names 5. Equal neighbours count as unordered, which rules out duplicates.
// Rows with no entry or one entry pass.
Fault unordered_row(const Rows& rows)
{
    int last = -1;
    for (int i = 0; i < rows.n; ++i)
        for (int k = rows.first(i) + 1; k < rows.end(i); ++k)
            if (rows.column(k) <= rows.column(k - 1)) last = i;
    return last < 0 ? Fault{} : Fault{200, "Column indices in row %d not strictly increasing", last + 1};
}

// The order of the tests matters, as each one relies on those before it: the pointers must be
// sound before the column indices are read, and the indices sorted before the diagonal is
// searched. The type is cast unchecked, so the caller must have passed it through is_known.
Fault check_structure(int type, const Rows& rows)
{
    const int* ia = rows.start;
    if (!ia || !rows.index) return {10, "Invalid NULL pointer argument"};
    if (rows.n < 1) return {10, "Invalid dimension argument: %d (required: >1)\nn, the number of equations, is at least 1", rows.n};
    // The pointer array has n + 1 entries, hence the <= here and in the next loop.
    for (int i = 0; i <= rows.n; ++i)
        if (ia[i] < 1) return {100, "CSR pointer array entry not ge 1;first error at row index %d", i + 1};
    // Equal neighbours are allowed and mean an empty row. Only general matrices get through with
    // one, since the diagonal test below fails on it.
    for (int i = 1; i <= rows.n; ++i)
        if (ia[i] < ia[i - 1]) return {100, "CSR pointer array not monotonic; first error at row index %d", i + 1};
    // With n = 3 and pointers 1, 3, 5, 9 the last row would hold 4 entries, more than the 3
    // columns. A stray large final pointer is thus caught before the next loop uses it to decide
    // how many indices to read.
    if (ia[rows.n] - ia[rows.n - 1] > rows.n)           // then nobody knows how many columns there are
        return {100, "The last row has more entries than there are columns. Is ia(%d) set?", rows.n + 1};
    for (int k = 0; k < rows.entries(); ++k)
        if (rows.index[k] < 1 || rows.index[k] > rows.n)
            return {101, "CSR column index out-of-bounds; first error at position %d (index: %d)", k + 1, rows.index[k]};
    // The strict order found here is what the binary search and the first-entry test below depend
    // on.
    if (const Fault fault = unordered_row(rows)) return fault;
    // General matrices may lack diagonal entries, so they are done here.
    if (is_general(MatrixType(type))) return {};
    // Searches the raw index array, which counts from 1, so row i looks for i + 1; rows.column,
    // used elsewhere, is compared with the zero-based i.
    for (int i = 0; i < rows.n; ++i)
        if (!std::binary_search(rows.index + rows.first(i), rows.index + rows.end(i), i + 1))
            return {201, "Missing diagonal element; first error in row %d", i + 1};
    if (!is_symmetric(MatrixType(type))) return {};
    // The first entry of a sorted row has its smallest column, so it alone decides, and the
    // diagonal test has made sure that it exists. Row 3 with columns 2 and 3 fails, because
    // zero-based column 1 is below i = 2.
    for (int i = 0; i < rows.n; ++i)
        if (rows.column(rows.first(i)) < i)
            return {202, "Matrix is not given in upper triangular form. First offending row: %d", i + 1};
    return {};
}

/// The first of count values, each made of `parts` numbers, that is bad; -1: none.
template <class Bad> std::int64_t find(std::int64_t count, int parts, const double* values, Bad bad)
{
    // The search runs over single doubles, so either part of a complex number can be the bad one.
    const double* end = values + count * parts;
    const double* found = std::find_if(values, end, bad);
    // The division turns the position of a double back into that of its value: with two parts,
    // double 5 belongs to value 2. A count of zero gives -1.
    return found == end ? -1 : (found - values) / parts;
}

// The std functions are overloaded, so their bare names could not be deduced as the template
// argument of find; these wrappers can.
bool is_nan(double x) { return std::isnan(x); }
bool is_infinite(double x) { return std::isinf(x); }

/// One set of checkers serves both kinds of numbers.
struct Kind {
    bool complex;
    // A format with one %d for the type.
    const char* wrong_type;
    const char* matrix_prefix;
    const char* vector_prefix;

    int parts() const { return complex ? 2 : 1; }
    // For complex numbers this is the larger of the two absolute parts, not the modulus: 3 + 4i
    // gives 4, not 5.
    double magnitude(const double* value) const
    {
        return complex ? std::max(std::abs(value[0]), std::abs(value[1])) : std::abs(value[0]);
    }
};

// The matrix prefix is empty here, so the texts that need one, such as wrong_type, carry it
// themselves.
constexpr Kind real{false, "[VEXTRAL]: CHK Given matrix type is not real: %d", "", "[VEXTRAL]: CHK: "};
constexpr Kind complex{true, "Given matrix type is not complex: %d", "[VEXTRAL]: CHK ", "[VEXTRAL]: CHK "};

// Tests the type, then the structure, then the values, since the number of values to scan is known
// only from sound pointers. NaN is sought through the whole array before infinity, so a late NaN
// is reported ahead of an earlier infinity.
int check_matrix(const Kind& kind, int type, int n, const double* a, const int* ia, const int* ja)
{
    const Rows rows{n, ia, ja, 1};
    const auto find_fault = [&]() -> Fault {
        // is_known comes first, so that only known types are cast to MatrixType.
        if (!is_known(type) || is_complex(MatrixType(type)) != kind.complex) return {10, kind.wrong_type, type};
        if (const Fault fault = check_structure(type, rows)) return fault;
        if (!a) return {10, kind.complex ? "Invalid NULL pointer argument" : "[VEXTRAL]: CHK Invalid NULL pointer argument"};
        const std::int64_t nan = find(rows.entries(), kind.parts(), a, is_nan);
        // The index counts matrix values from 1, not doubles: a complex NaN in a[5] is reported at
        // index 3.
        if (nan >= 0) return {300, "Matrix contains NaN elements; first Nan at index %d ", int(nan) + 1};
        const std::int64_t infinite = find(rows.entries(), kind.parts(), a, is_infinite);
        if (infinite >= 0) return {301, "Matrix contains inf elements; first inf at index %d ", int(infinite) + 1};
        return {};
    };
    return report(find_fault(), kind.matrix_prefix);
}

// Without right-hand sides, by count or by null pointer, there is nothing to test and the result
// is 0, whatever n is.
int check_vectors(const Kind& kind, int n, int count, const double* b)
{
    const auto find_fault = [&]() -> Fault {
        if (count < 1 || !b) return {};
        if (n < 1) return {10, "Invalid dimension: %d (must be >=1)", n};
        // Widened before multiplying, as n = 100000 with 30000 vectors already exceeds an int.
        const std::int64_t values = std::int64_t(n) * count;
        const std::int64_t nan = find(values, kind.parts(), b, is_nan);
        // Infinity is sought only when there is no NaN, so at least one of the two is -1 and the
        // maximum below picks the one found.
        const std::int64_t infinite = nan < 0 ? find(values, kind.parts(), b, is_infinite) : -1;
        // The vectors lie one after another, n values each. With n = 4, value 9 is in vector 9 / 4
        // + 1 = 3 at row 9 % 4 + 1 = 2. When nothing was found, both numbers go unused.
        const int column = int(std::max(nan, infinite) / n) + 1, row = int(std::max(nan, infinite) % n) + 1;
        if (nan >= 0) return {300, "RHS contains NaN elements; first inf in RHS %d at index %d ", column, row};
        if (infinite >= 0) return {301, "RHS contains inf elements; first inf in RHS %d at index %d ", column, row};
        return {};
    };
    return report(find_fault(), kind.vector_prefix);
}

// The default takes whatever is not listed, so a newly admitted type needs its own case or it is
// printed as general complex.
const char* name_of(int type)
{
    switch (type) {
    case 1: return "real structurally symmetric";
    case 2: return "real symmetric positive definite";
    case -2: return "real symmetric";
    case 3: return "complex structurally symmetric";
    case 4: return "complex Hermitian positive definite";
    case -4: return "complex Hermitian";
    case 6: return "complex symmetric";
    case 11: return "general real";
    default: return "general complex";
    }
}

/// Prints the smallest and the largest magnitude behind a label.
void print_range(const Kind& kind, const char* label, std::int64_t count, const double* values)
{
    // Reads the first value at once, so count must be at least 1. print_statistics skips an empty
    // matrix, and check_matrix has refused n below 1.
    double low = kind.magnitude(values), high = low;
    for (std::int64_t k = 1; k < count; ++k) {
        const double size = kind.magnitude(values + k * kind.parts());
        low = std::min(low, size);
        high = std::max(high, size);
    }
    std::printf("[VEXTRAL]: %s min %8.2e  max %8.2e\n", label, low, high);
}

void print_statistics(const Kind& kind, const Matrix& matrix, int count, const double* b)
{
    const int type = int(matrix.type), n = matrix.rows.n;
    const int entries = matrix.rows.entries();
    std::printf("[VEXTRAL]: Matrix type      : %s\n", name_of(type));
    std::printf("[VEXTRAL]: Matrix dimension : %d\n", n);
    std::printf("[VEXTRAL]: Matrix non-zeros : %d\n", entries);
    if (entries > 0) print_range(kind, "Abs. coeff. range:", entries, matrix.values);
    // A null b or a count below 1 prints no vector lines, matching what check_vectors lets pass.
    for (int k = 0; b && k < count; ++k) {
        char label[40];
        std::snprintf(label, sizeof label, "RHS no. %d: ", k + 1);
        // The offset counts doubles: with n = 3, the third complex vector starts at 2 * 3 * 2 =
        // 12. The cast keeps the product from overflowing an int.
        print_range(kind, label, n, b + std::int64_t(k) * n * kind.parts());
    }
}

// Statistics are printed only after both checks pass; otherwise the first code found is returned
// and standard output stays untouched.
int check_and_print(const Kind& kind, int type, int n, const double* a, const int* ia, const int* ja, int count, const double* b)
{
    if (const int code = check_matrix(kind, type, n, a, ia, ja)) return code;
    if (const int code = check_vectors(kind, n, count, b)) return code;
    try {
        // The RealDiagonal temporary lives until print_statistics returns, so nothing may keep a
        // reference to its matrix beyond that call.
        print_statistics(kind, RealDiagonal({MatrixType(type), {n, ia, ja, 1}, a}), count, b);
        return 0;
    } catch (const std::bad_alloc&) {
        // Running out of memory becomes an error code like the others, instead of an exception
        // leaving through the C interface.
        return int(ErrorClass::memory);
    }
}

} // namespace

} // namespace vx

extern "C" {

// CC: scalars by value; the result is always 0, only the error word tells. The others take everything by address.

#define CHECKERS(z, kind)                                                                                                      \
    EXPORT int vextral_chkmatrix##z##CC(int type, int n, const double* a, const int* ia, const int* ja, int* error)            \
    {                                                                                                                          \
        *error = vx::check_matrix(vx::kind, type, n, a, ia, ja);                                                               \
        return 0;                                                                                                              \
    }                                                                                                                          \
    EXPORT int vextral_chkvec##z##CC(int n, int nrhs, const double* b, int* error)                                             \
    {                                                                                                                          \
        *error = vx::check_vectors(vx::kind, n, nrhs, b);                                                                      \
        return 0;                                                                                                              \
    }                                                                                                                          \
    EXPORT int vextral_printstats##z##CC(int type, int n, const double* a, const int* ia, const int* ja, int nrhs,             \
                                         const double* b, int* error)                                                          \
    {                                                                                                                          \
        *error = vx::check_and_print(vx::kind, type, n, a, ia, ja, nrhs, b);                                                   \
        return 0;                                                                                                              \
    }                                                                                                                          \
    EXPORT void vextral_chkmatrix##z(const int* type, const int* n, const double* a, const int* ia, const int* ja, int* error) \
    {                                                                                                                          \
        vextral_chkmatrix##z##CC(*type, *n, a, ia, ja, error);                                                                 \
    }                                                                                                                          \
    EXPORT void vextral_chkvec##z(const int* n, const int* nrhs, const double* b, int* error)                                  \
    {                                                                                                                          \
        vextral_chkvec##z##CC(*n, *nrhs, b, error);                                                                            \
    }                                                                                                                          \
    EXPORT void vextral_printstats##z(const int* type, const int* n, const double* a, const int* ia, const int* ja,            \
                                      const int* nrhs, const double* b, int* error)                                            \
    {                                                                                                                          \
        vextral_printstats##z##CC(*type, *n, a, ia, ja, *nrhs, b, error);                                                      \
    }
// The empty argument yields the plain names, such as vextral_chkmatrix and vextral_chkmatrixCC; _z
// is inserted before CC. All of them write *error, with 0 on success, so it must not be null. The
// by-address forms also read their scalars untested.
CHECKERS(, real)
CHECKERS(_z, complex)

} // extern "C"

/// The further spellings of a name that is defined above.
#define MORE(name, UPPER) ALIAS(name##_, name) ALIAS(name##__, name) ALIAS(UPPER, name) ALIAS(UPPER##_, name)
/// All spellings of one more name.
#define ALSO(name, UPPER, target) ALIAS(name, target) MORE(name, UPPER)

// Gives vextral_chkmatrix_, vextral_chkmatrix__, VEXTRAL_CHKMATRIX and VEXTRAL_CHKMATRIX_. The
// aliases here lead to the by-address functions; the CC forms get none.
MORE(vextral_chkmatrix, VEXTRAL_CHKMATRIX)
MORE(vextral_chkmatrix_z, VEXTRAL_CHKMATRIX_Z)
MORE(vextral_chkvec, VEXTRAL_CHKVEC)
MORE(vextral_chkvec_z, VEXTRAL_CHKVEC_Z)
MORE(vextral_printstats, VEXTRAL_PRINTSTATS)
MORE(vextral_printstats_z, VEXTRAL_PRINTSTATS_Z)

ALSO(vextral_chkmatrix_d, VEXTRAL_CHKMATRIX_D, vextral_chkmatrix)
ALSO(vextral_chkvec_D, VEXTRAL_CHKVEC_D, vextral_chkvec)
ALSO(vextral_printstats_d, VEXTRAL_PRINTSTATS_D, vextral_printstats)
ALIAS(vextral_printstats_D, vextral_printstats)
ALIAS(vextral_printstats_D_, vextral_printstats)
ALIAS(vextral_printstats_D__, vextral_printstats)
