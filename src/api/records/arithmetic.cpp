// Entries, sums and scalings of sparse matrices, and complex matrices as real ones.

#include <cfloat>
#include <cmath>

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"
#include "base/log.h"
#include "base/timer.h"
#include "sparse/algebra.h"

using namespace vx;

namespace {

int get_entry(const smat* A, unsigned i, unsigned j, double* re, double* im, double absent)
{
    // Null if the matrix doesn't store the entry; both parts then become the caller's choice of
    // absent.
    const double* const value = find_value(*A, i, j);
    *re = value ? value[0] : absent;
    *im = !value ? absent : A->is_complex ? value[1] : 0;
    // The same result for stored and absent entries; only the values tell them apart.
    return 1;
}

/// A - B, both with both triangles.
template <class T> Sparse<T> difference_of_wholes(const smat* A, const smat* B)
{
    // These own the expanded copies. An operand without symmetry is viewed in place and leaves its
    // room empty, so the rooms have to outlive the sum.
    Sparse<T> rooms[2];
    const auto as_whole = [](const smat* A, Sparse<T>& room) -> Entries<T> {
        return A->sym ? room = whole(entries<T>(*A)) : entries<T>(*A);
    };
    return sum(as_whole(A, rooms[0]), 1, as_whole(B, rooms[1]), -1);
}

bool same_shape(const smat* A, const smat* B) { return A->m == B->m && A->n == B->n; }

bool same_pattern(const Rows& A, const Rows& B)
{
    // Needs equal numbers of rows, which same_shape has to establish first. The starts are
    // compared before the columns: once they agree, both index arrays have the same length and the
    // second comparison stays within B. Equal columns in another order count as different.
    return std::equal(A.start, A.start + A.n + 1, B.start) && std::equal(A.index, A.index + A.entries(), B.index);
}

/// a(i,j) := a(i,j) factor(i,j), with the time that it took.
template <class Factor> void scale_and_tell(smat* A, Factor&& factor)
{
    Stopwatch watch;
    scale(A, factor);
    LOG_DEBUG("Scaling matrix took %f secs.", watch.lap());
}

/// change(i, value) for each row's diagonal entry, where there is one.
template <class Change> smat* change_diagonal(smat* A, Change&& change)
{
    require_values(*A);
    for (unsigned i = 0; i < A->m; ++i) {
        unsigned* const end = A->ja + A->ia[i + 1];
        // A linear search, so the columns of a row needn't be sorted. Of duplicates only the first
        // is changed.
        unsigned* const found = std::find(A->ja + A->ia[i], end, i);
        if (found != end) change(i, A->a[found - A->ja]);
    }
    // This is the caller's own matrix, changed in place, and not a copy.
    return A;
}

} // namespace

extern "C" {

EXPORT int smat_get_ij_elem(smat* A, unsigned i, unsigned j, double* re, double* im)
{
    REQUIRE(A->is_complex == 0 || A->is_complex == 1);
    return get_entry(A, i, j, re, im, 0);
}

// With DBL_MIN as the mark, a stored zero can be told from an entry that is absent.
EXPORT int smat_get_ij_elem_ex(smat* A, unsigned i, unsigned j, double* re, double* im) { return get_entry(A, i, j, re, im, DBL_MIN); }

EXPORT vec* smat_get_diag(smat* A)
{
    vec* const d = result_or_new(nullptr, A->m, A->is_complex);
    with_values(A->is_complex, [&]<class T>() {
        entries<T>(*A).each([&](int i, int j, T value) {
            // Should a diagonal entry be stored twice, the later one overwrites the earlier.
            if (i == j) values<T>(*d)[i] = value;
        });
    });
    return d;
}

EXPORT smat* smat_add(smat* A, smat* B)
{
    REQUIRE(A->m == B->m);
    REQUIRE(A->n == B->n);
    REQUIRE((B->is_complex == 0 && A->is_complex == 0) || (B->is_complex == 1 && A->is_complex == 1));
    return or_end([&] {
        return with_values(A->is_complex, [&]<class T>() {
            Sparse<T> result = sum(entries<T>(*A), 1, entries<T>(*B), 1);
            // The sum counts as a triangle only if both operands are stored as one.
            result.triangle = A->sym && B->sym;
            return new_matrix(result);
        });
    });
}

EXPORT smat* smat_sub(smat* A_src, smat* B_src)
{
    REQUIRE(A_src->m == B_src->m);
    REQUIRE(A_src->n == B_src->n);
    REQUIRE(A_src->is_complex == B_src->is_complex);
    return or_end([&] {
        return with_values(A_src->is_complex, [&]<class T>() {
            // Symmetric operands are expanded first, so that a triangle can be subtracted from a
            // matrix that stores both halves.
            return new_matrix(difference_of_wholes<T>(A_src, B_src));
        });
    });
}

EXPORT int smat_equal_structure(smat* A, smat* B)
{
    if (!same_shape(A, B)) return 0;
    return or_end([&]() -> int {
        // Two matrices stored the same way are compared directly. Otherwise the symmetric one is
        // expanded: a triangle with (0,0), (0,1) and (1,1) matches a full 2 by 2 pattern.
        if (!A->sym == !B->sym) return same_pattern(rows_of(*A), rows_of(*B));
        return same_pattern(expand_triangle(rows_of(A->sym ? *A : *B)), rows_of(A->sym ? *B : *A));
    });
}

EXPORT int smat_equal(smat* A, smat* B)
{
    if (!same_shape(A, B) || !A->is_complex != !B->is_complex) return 0;
    return or_end([&]() -> int {
        return with_values(A->is_complex, [&]<class T>() {
            const bool alike = !A->sym == !B->sym;
            // Two triangles, or two matrices with both halves, can be subtracted as they are
            // stored; only a mixed pair needs expanding.
            const Sparse<T> difference = alike ? sum(entries<T>(*A), 1, entries<T>(*B), -1) : difference_of_wholes<T>(A, B);
            // The bound is absolute, so 1e-20 against 0 is a difference, while a stored zero
            // equals an absent entry. A NaN fails the comparison and makes the matrices unequal.
            return std::all_of(difference.value.begin(), difference.value.end(), [](T value) { return std::abs(value) <= 1e-32; });
        });
    });
}

EXPORT void smat_scale_scalar(smat* A, double s)
{
    REQUIRE(A);
    scale(A, [=](unsigned, unsigned) { return s; });
}

EXPORT void smat_scale(smat* mat, vec* u, vec* v)
{
    REQUIRE(mat->m == u->n);
    REQUIRE(mat->n == v->n);
    REQUIRE(v->is_complex == 0);
    LOG_DEBUG("Scaling matrix ...");
    // u scales the rows and v the columns: 5 with u_i = 2 and v_j = 3 becomes 30.
    scale_and_tell(mat, [=](unsigned i, unsigned j) { return v->v[j] * u->v[i]; });
}

EXPORT void smat_scale_exp(smat* mat, vec* u, vec* v)
{
    REQUIRE(mat->m == u->n);
    REQUIRE(mat->n == v->n);
    LOG_DEBUG("Scaling matrix by exp (u + v) ...");
    // u and v are logarithms of scale factors. They are added before exp, so that large opposite
    // values cancel: 800 and -800 give the factor 1, where exp(800) alone would overflow.
    scale_and_tell(mat, [=](unsigned i, unsigned j) { return std::exp(v->v[j] + u->v[i]); });
}

EXPORT void smat_scale_left(smat* mat, vec* u)
{
    REQUIRE(mat->m == u->n);
    LOG_DEBUG("Row scaling matrix ...");
    scale(mat, [=](unsigned i, unsigned) { return u->v[i]; });
}

EXPORT void smat_add_r2(smat* mat, vec* u, vec* v)
{
    REQUIRE(mat->m == u->n);
    REQUIRE(mat->n == v->n);
    require_values(*mat);
    LOG_DEBUG("Adding u_i + v_j ...");
    // Only stored entries get the sum; absent ones stay absent instead of becoming u_i + v_j.
    for (unsigned i = 0; i < mat->m; ++i)
        for (unsigned k = mat->ia[i]; k < mat->ia[i + 1]; ++k) mat->a[k] = v->v[mat->ja[k]] + (mat->a[k] + u->v[i]);
}

EXPORT smat* smat_scale_diag(smat* A, double s)
{
    return change_diagonal(A, [=](unsigned, double& value) { value *= s; });
}

EXPORT smat* smat_add_diag(smat* A, double s)
{
    // A row that stores no diagonal entry is passed over, so the shift is not inserted there.
    return change_diagonal(A, [=](unsigned, double& value) { value += s; });
}

EXPORT void smat_add_diag_vec(smat* A, vec* v, unsigned ind, double alpha)
{
    // The sum is taken in std::size_t, so that a large ind can't wrap around and pass the check.
    DEMAND(std::size_t(v->n) + ind <= A->m, "v->n + ind <= A->m");
    change_diagonal(A, [=](unsigned i, double& value) {
        // v lies along the diagonal from row ind on: with ind = 2 and three values, rows 2, 3 and
        // 4 get alpha times v[0], v[1] and v[2].
        if (i >= ind && i - ind < v->n) value = std::fma(alpha, v->v[i - ind], value);
    });
}

EXPORT smat* smat_scale_diag_matrix(smat* A, smat* D)
{
    require_values(*D);
    // The value at position i is taken for row i without a look at D's indexes, so D must store
    // exactly one entry in each row.
    scale(A, [=](unsigned i, unsigned) { return D->a[i]; });
    return A;
}

EXPORT smat* smat_invert_diag(smat* A)
{
    require_values(*A);
    smat* const result = or_end([&] { return new_copy(*A); });
    // Each stored value is inverted by position, which presumes a diagonal matrix. A itself stays
    // unchanged, and a zero becomes an infinity.
    std::for_each(result->a, result->a + std::min(A->m, A->nnz), [](double& value) { value = 1 / value; });
    return result;
}

// ---- Complex matrices

/// The root that does not lie left of the imaginary axis.
EXPORT void zema_cpx_sqrt(double* out, const double* z)
{
    const double re = z[0], im = z[1], big = std::max(std::abs(re), std::abs(im)), small = std::min(std::abs(re), std::abs(im));
    // Scaling by the larger part keeps the squares from overflowing. For z = 0 the ratio is NaN,
    // but big + small == big then picks big and the ratio goes unused. Example: 3 + 4i has ratio
    // 0.75 and modulus 4 * 1.25 = 5.
    const double ratio = small / big, modulus = big + small == big ? big : big * std::sqrt(1 + ratio * ratio);
    if (modulus == 0) {
        out[0] = out[1] = 0;
    } else if (re > 0) {
        // Which part comes first depends on the sign of re, so that two magnitudes are added and
        // nothing cancels. 3 + 4i gives sqrt((5 + 3) / 2) = 2, then 4 / 2 / 2 = 1.
        out[0] = std::sqrt((modulus + re) / 2);
        out[1] = im / out[0] / 2;
    } else {
        // Giving this part the sign of im makes the quotient below nonnegative: -3 - 4i gives -2
        // here and then -4 / -2 / 2 = 1.
        out[1] = std::copysign(std::sqrt((modulus - re) / 2), im < 0 ? -1 : 1);
        out[0] = im / out[1] / 2;
    }
}

EXPORT void smat_insert_zero_diags_cpx(smat* A)
{
    REQUIRE(A->is_complex);
    const unsigned missing = check_diagonal(unchecked(*A), nullptr, 0).missing.count;
    if (missing == 0) return;
    // Nothing is returned, so the completed matrix has to reach the caller through A itself.
    or_end([&] { replace(A, new_matrix(with_diagonal(entries<Complex>(*A)))); });
    log::warning("Filled in %d missing COMPLEX diagonal entries.", int(missing));
}

EXPORT smat* smat_cpx_to_2x2(smat* src, unsigned formulation)
{
    LOG_DEBUG("Building 2x2 real matrix from is_complex one (formulation: %d)...", int(formulation));
    REQUIRE(src->is_complex);
    if (formulation != 1 && formulation != 2) {
        log::error("Unknown 2x2 real formulation.");
        std::exit(1);
    }
    // A symmetric source stores one triangle only, so it is expanded before the real form is
    // built.
    return or_end([&] { return new_matrix(real_form(whole(entries<Complex>(*src)), formulation == 2)); });
}

EXPORT smat* smat_2x2_to_cpx(smat* A)
{
    REQUIRE(A->m % 2 == 0 && A->n % 2 == 0);
    const unsigned n = A->n / 2;
    for (unsigned i = 0; i < A->m / 2; ++i) {
        const auto is_left = [=](unsigned j) { return j < n; };
        const unsigned left = unsigned(std::count_if(A->ja + A->ia[i], A->ja + A->ia[i + 1], is_left));
        // True if the right half of the row has more entries than the left: 5 entries with 2 on
        // the left give 5 > 4. This is only logged, and the conversion goes on.
        if (A->ia[i + 1] - A->ia[i] > 2 * left) log::error("c_cnt > r_cnt: %d", int(i));
    }
    return or_end([&] { return new_matrix(complex_form(entries<double>(*A))); });
}

} // extern "C"
