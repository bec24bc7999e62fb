// What is wrong with a sparse matrix, in the log.

#include "sparse/checks.h"

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"
#include "base/log.h"

using namespace vx;

namespace {

bool has_good_starts(const smat& A)
{
    const StartFaults faults = check_starts(unchecked(A));
    if (faults.begin) log::error("ia[0] != 0");
    if (faults.order) {
        // The row is that of the later of two starts, so it is at least 1 and ia[i - 1] exists.
        const unsigned i = faults.order.row;
        log::warning("ia[%d] (%d) <= ia[%d] (%d)", int(i), int(A.ia[i]), int(i - 1), int(A.ia[i - 1]));
        log::warning("Matrix has %d non-increasing rows.", int(faults.order.count));
    }
    if (faults.end) log::error("Matrix nnz not consistent!");
    return !faults;
}

bool has_good_columns(const smat& A)
{
    const ColumnFaults faults = check_columns(unchecked(A));
    // Entry k is the left one of a pair in wrong order, so its partner is k + 1. The value means
    // something only if faults.order is set, which is tested before its use. The pair is named
    // here, while report adds the count.
    const unsigned k = faults.order.entry;
    if (faults.order)
        log::error("ja[%d] (%d) >= ja[%d] (%d) in row %d", int(k), int(A.ja[k]), int(k + 1), int(A.ja[k + 1]), int(faults.order.row));
    return report(faults, unchecked(A));
}

/// Zeros are reported, but are no fault.
bool has_diagonal(const smat& A)
{
    const DiagonalFaults faults = check_diagonal(unchecked(A), A.a, parts(A));
    if (faults.missing)
        log::error("Matrix has %d missing diagonal elements (first: %d).", int(faults.missing.count), int(faults.missing.row));
    if (faults.zero)
        log::warning("Matrix has %d zero diagonal elements (first: %d).", int(faults.zero.count), int(faults.zero.row));
    return !faults.missing;
}

/// All checks run, also behind a failed one: their messages are wanted.
bool is_consistent(const smat& A)
{
    LOG_DEBUG("Checking consistency of matrix...");
    LOG_DEBUG("Dimension: %d", int(A.n));
    LOG_DEBUG("Nonzeros: %d", int(A.nnz));
    // The results go into variables first, since calls joined by && would stop at the first that
    // fails.
    const bool rows = has_good_starts(A), columns = has_good_columns(A);
    // Only a symmetric matrix must store its diagonal; for others is_upper is true as well, so
    // just starts and columns decide.
    const bool upper = is_upper(A.sym, unchecked(A)), diagonal = !A.sym || has_diagonal(A);
    return rows && columns && upper && diagonal;
}

/// Whether the diagonal has moduli of 1 and no entry a larger one, as matchings promise.
bool is_scaled(const smat& A)
{
    require_values(A);
    bool good = true;
    // This also runs after has_good_starts has found faults, and the row ends are asked of
    // Unchecked instead of being read from ia[i + 1].
    const Unchecked rows = unchecked(A);
    for (unsigned i = 0; i < A.m; ++i)
        for (std::size_t k = A.ia[i]; k < rows.end(i); ++k) {
            const double size = modulus(A, k);
            // The limits leave room for rounding: 0.999 passes on the diagonal and 0.997 doesn't,
            // while off the diagonal any modulus up to 1.001 passes.
            if (!(size > 1.001 || (A.ja[k] == i && size < 0.998))) continue;
            // A real entry is shown with its sign, a complex one by its modulus.
            log::status("MPS consistency failed for index (%d, %d, %e) of matrix...", int(i), int(A.ja[k]),
                        A.is_complex ? size : A.a[k]);
            good = false;
        }
    return good;
}

} // namespace

bool vx::is_upper(bool symmetric, const Unchecked& A)
{
    // Without symmetry, entries below the diagonal are allowed, and the empty Faults counts as
    // none found.
    const Faults below = symmetric ? check_triangle(A) : Faults();
    if (!below) return true;
    log::error("Symmetric matrix has element (%d, %d) in lower part.", int(below.row), int(A.ja[below.entry]));
    log::error("Symmetric matrix has %d elements in lower part.", int(below.count));
    return false;
}

bool vx::report(const ColumnFaults& faults, const Unchecked& A)
{
    if (faults.outside) {
        const unsigned k = faults.outside.entry;
        // Columns count from 0, so n itself is already outside: with n = 5 the largest valid
        // column is 4.
        log::error("ja[%d] out of bounds: %d (>= %d)", int(k), int(A.ja[k]), int(A.n));
        log::error("Matrix has %d out-of-bounds elements.", int(faults.outside.count));
    }
    if (faults.order) log::error("Matrix has %d elements in wrong order.", int(faults.order.count));
    return !faults;
}

extern "C" {

// These return 1 for a good matrix and 0 for one with faults, and the details go to the log.
EXPORT int smat_check_ia(smat* A) { return has_good_starts(*A); }
EXPORT int smat_check_ja(smat* A) { return has_good_columns(*A); }
EXPORT int smat_check_diagonal(smat* A) { return has_diagonal(*A); }
EXPORT int smat_check_structural_symmetry(smat* A) { return is_upper(A->sym, unchecked(*A)); }
EXPORT int smat_is_consistent(smat* A) { return is_consistent(*A); }

EXPORT int smat_is_mps_consistent(smat* A)
{
    LOG_DEBUG("Checking MPS consistency of matrix...");
    LOG_DEBUG("Dimension: %d", int(A->n));
    LOG_DEBUG("Nonzeros: %d", int(A->nnz));
    // As in is_consistent, all checks run before the results are joined. Neither the triangle nor
    // a missing diagonal entry is looked at here.
    const bool rows = has_good_starts(*A), columns = has_good_columns(*A), scaled = is_scaled(*A);
    return rows && columns && scaled;
}

EXPORT smat* vec_trans_matrix(vec* v)
{
    smat* const A = or_end([&] { return new_matrix(v->n, v->n, v->n, true, v->is_complex, v->is_complex ? 2 : 1); });
    // A complex value takes two doubles, so a complex vector of length 3 has 6 to copy.
    std::copy_n(v->v, std::size_t(v->n) * parts(*A), A->a);
    for (unsigned i = 0; i < v->n; ++i) {
        // One entry for each row: for n = 3, ia becomes 0, 1, 2, 3 and ja 0, 1, 2. ia[0] isn't
        // written here and has to be 0 from new_matrix.
        A->ia[i + 1] = i + 1;
        A->ja[i] = i;
    }
    // Only the messages are wanted, such as the warning about zeros on the diagonal; the matrix is
    // returned whatever the outcome.
    is_consistent(*A);
    return A;
}

} // extern "C"
