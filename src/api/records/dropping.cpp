// Small entries of sparse matrices, and how large the others are.

#include <cmath>

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"
#include "base/log.h"
#include "sparse/algebra.h"
#include "sparse/drop.h"
#include "sparse/norms.h"

using namespace vx;

namespace {

/// drop(entries) tells how many entries are left; then the room for the others is given back.
template <class Drop> void drop_and_trim(smat* A, Drop&& drop)
{
    require_values(*A);
    or_end([&] {
        // T is the real or complex type of the values, so one generic drop serves both. The count
        // has to be known before resize cuts the arrays.
        const int kept = with_values(A->is_complex, [&]<class T>() { return drop(editable<T>(*A)); });
        resize(A, unsigned(kept));
    });
}

/// Values that depend on the place alone, in the first rows.
template <class Value> smat* set_values(smat* A, unsigned rows, Value&& value)
{
    require_values(*A);
    with_values(A->is_complex, [&]<class T>() {
        // More rows than the matrix has are cut to A->m, so a large number simply means all rows.
        for (unsigned i = 0; i < std::min(rows, A->m); ++i)
            for (unsigned k = A->ia[i]; k < A->ia[i + 1]; ++k) reinterpret_cast<T*>(A->a)[k] = value(A->ja[k] == i);
    });
    // This is A itself, changed in place, and not a new matrix to be freed.
    return A;
}

/// 1/√size for each row's size.
vec* new_scaling(const std::vector<double>& sizes)
{
    vec* const result = new_vector(sizes.size(), false);
    // A size of 4 gives 0.5. Sizes should be positive: 0 gives infinity and a negative one no
    // number.
    std::transform(sizes.begin(), sizes.end(), result->v, [](double size) { return 1 / std::sqrt(size); });
    return result;
}

} // namespace

extern "C" {

EXPORT void smat_sparsify_thresh_diag(smat* A, unsigned mode, double t)
{
    drop_and_trim(A, [=](const auto& entries) { return drop_against_diagonal(entries, t, mode != 0); });
}

// compens_target is only read. It needs one value for each row, of the same kind as the matrix;
// the negations make flags such as 1 and 2 count as equal.
EXPORT void smat_sparsify_compens_sym(smat* A, vec* compens_target, double t)
{
    REQUIRE(A->sym);
    REQUIRE(A->m == compens_target->n);
    REQUIRE(!A->is_complex == !compens_target->is_complex);
    drop_and_trim(A, [=]<class T>(const Editable<T>& entries) {
        return drop_keeping_product(entries, t, values<T>(const_cast<const vec&>(*compens_target)));
    });
}

EXPORT void smat_filter(smat* A, double t)
{
    LOG_DEBUG("Filtering values <= %.2e from matrix...", t);
    // Taken now, because the trimming changes A->nnz. It is also the divisor below, where an empty
    // matrix reports 100% and avoids 0/0.
    const unsigned before = A->nnz;
    drop_and_trim(A, [=](const auto& entries) { return drop_up_to(entries, t); });
    log::status("Matrix has %d from %d non-zero values left (%5.1f%%).", int(A->nnz), int(before),
                before > 0 ? 100.0 * A->nnz / before : 100.0);
}

// Overwrites the values and keeps the structure: 100 on the diagonal and -1 elsewhere.
EXPORT smat* smat_simplify(smat* A)
{
    return set_values(A, A->m, [](bool on_diagonal) { return on_diagonal ? 100.0 : -1.0; });
}

// Turns the first k rows into s times the identity where a diagonal entry is stored. The zeros
// stay as stored entries, and later rows keep their values.
EXPORT smat* smat_simplify_ident(smat* A, unsigned k, double s)
{
    return set_values(A, k, [=](bool on_diagonal) { return on_diagonal ? s : 0.0; });
}

// A row whose largest modulus is 9 gets the factor 1/3. The factors are real even for a complex
// matrix, and the matrix itself is not scaled.
EXPORT vec* smat_get_inf_norm_scaling(smat* mat)
{
    LOG_DEBUG("Get matrix scaling according to infinity-norm ...");
    REQUIRE(mat->m == mat->n);
    return or_end([&] {
        return with_values(mat->is_complex, [&]<class T>() { return new_scaling(largest_moduli(entries<T>(*mat), Side::rows)); });
    });
}

EXPORT vec* smat_get_diag_scaling(smat* mat)
{
    LOG_DEBUG("Get diagonal^(-1/2) scaling ...");
    REQUIRE(mat->m == mat->n);
    REQUIRE(!mat->is_complex);
    return or_end([&] { return new_scaling(diagonal(entries<double>(*mat))); });
}

EXPORT smat* smat_block_condense_max(smat* A, unsigned block_size)
{
    LOG_DEBUG("Condensing matrix...");
    // Tests for 0 first, since a remainder by 0 is undefined. Rows and columns must both divide
    // into whole blocks.
    DEMAND(block_size > 0 && A->n % block_size == 0, "A->n % block_size == 0");
    REQUIRE(A->m % block_size == 0);
    return or_end([&] {
        return with_values(A->is_complex, [&]<class T>() { return new_matrix(condensed(entries<T>(*A), int(block_size))); });
    });
}

// Compares moduli, so -5 beats 3 and gives 5. Without entries the result is 0.
EXPORT double smat_maxval(smat* A)
{
    return with_values(A->is_complex, [&]<class T>() {
        double largest = 0;
        entries<T>(*A).each([&](int, int, T value) { largest = std::max(largest, std::abs(value)); });
        return largest;
    });
}

} // extern "C"
