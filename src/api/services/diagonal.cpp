// Systems whose matrix has one entry in each row and column, as services of their own.

#include <algorithm>

#include "api/export.h"
#include "solve/diagonal.h"
#include "sparse/values.h"
#include "vextral_services.h"

namespace vx {

namespace {

constexpr DiagonalCheck no_memory{.error = 1};          // no row can be accepted

DiagonalCheck solve(const Matrix& matrix, int columns, double* b, double* x, bool overwrite, bool only_check)
try {
    const DiagonalCheck check = check_diagonal(matrix);
    if (check.error != 0 || only_check) return check;
    solve_diagonal(matrix, false, columns, b, x);
    if (overwrite) std::copy_n(x, std::size_t(matrix.rows.n) * columns * parts(matrix.type), b);
    return check;
} catch (...) {
    return no_memory;
}

int invert(const Matrix& matrix, double* values)
try {
    const DiagonalCheck check = check_diagonal(matrix);
    if (check.error == 0) invert_diagonal(matrix, values);
    return check.error;
} catch (...) {
    return no_memory.error;
}

Matrix real(int n, const int* ia, const int* ja, const double* a) { return {MatrixType::real_general, {n, ia, ja, 1}, a}; }
Matrix complex(int n, const int* ia, const int* ja, const double* a) { return {MatrixType::complex_general, {n, ia, ja, 1}, a}; }

} // namespace

} // namespace vx

extern "C" {

EXPORT void diag_vextral_(const int* n, const int* nrhs, const int* ia, const int* ja, const double* a, double* b, double* x,
                          int* error, const int* overwrite, const int* solve, int* positive, int* negative,
                          double* log_determinant)
{
    const vx::DiagonalCheck check = vx::solve(vx::real(*n, ia, ja, a), *nrhs, b, x, *overwrite == 1, *solve != 1);
    *error = check.error;
    *positive = check.positive;
    *negative = check.negative;
    *log_determinant = check.log_determinant;
}

EXPORT void c_diag_vextral_(const int* n, const int* nrhs, const int* ia, const int* ja, const double* a, double* b, double* x,
                            int* error, const int* overwrite, const int* solve)
{
    *error = vx::solve(vx::complex(*n, ia, ja, a), *nrhs, b, x, *overwrite == 1, *solve != 1).error;
}

EXPORT void diag_vextral_inv_(const int* n, const int*, const int* ia, const int* ja, double* a, const double*, const double*,
                              int* error)
{
    *error = vx::invert(vx::real(*n, ia, ja, a), a);
}

EXPORT void c_diag_vextral_inv_(const int* n, const int*, const int* ia, const int* ja, double* a, const double*, const double*,
                                int* error, const int*, const int*)
{
    *error = vx::invert(vx::complex(*n, ia, ja, a), a);
}

} // extern "C"
