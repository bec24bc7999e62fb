// Pictures of small sparse matrices on standard output, and how good a solution is.

#include <cmath>
#include <cstdio>

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"
#include "base/log.h"
#include "krylov/progress.h"
#include "sparse/algebra.h"
#include "sparse/norms.h"

using namespace vx;

namespace {

// Asks find_value() for each position of the grid, so a symmetric matrix also shows the mirror
// images of its entries. Positions without an entry get a dot, and a matrix without values shows
// dots throughout.
void print(const smat* A)
{
    // Only the width counts: 40 columns are still drawn, 41 are not, and then the empty line at
    // the end is missing too.
    if (A->n > 40) return;
    for (unsigned i = 0; i < A->m; ++i) {
        for (unsigned j = 0; j < A->n; ++j) {
            const double* const value = find_value(*A, i, j);
            if (!value) std::printf("  .    ");
            else if (std::abs(float(*value)) < 1e-16) std::printf("  0    ");
            else std::printf("% 6.2f % 6.2f ", value[0], A->is_complex ? value[1] : 0);
        }
        std::printf("\n");
    }
    std::printf("\n");
}

/// The first and the last 20 elements of an array, or all up to 40.
template <class T> void print_array(const char* name, const char* format, const T* array, std::size_t count)
{
    if (!array) return;
    std::printf("%s = { ", name);
    for (std::size_t k = 0; k < count; ++k) {
        if (k > 0) std::printf(", ");
        // With 100 elements, k jumps from 20 to 80 and the loop goes on with 80 to 99. The new k
        // is above 20 whenever count exceeds 40, so this happens once.
        if (count > 40 && k == 20) {
            std::printf("..., ");
            k = count - 20;
        }
        std::printf(format, array[k]);
    }
    std::printf(" }\n");
}

} // namespace

extern "C" {

EXPORT void smat_print(smat* A) { print(A); }

EXPORT void smat_print_named(smat* A, const char* name)
{
    std::printf("Matrix %s (%dx%d):\n", name, A->m, A->n);
    print(A);
}

EXPORT void smat_print_structure(smat* A)
{
    if (A->m > 90) return;
    for (unsigned i = 0; i < A->m; ++i) {
        // Unlike find_value(), this linear search works for columns in any order and needs no
        // values. Entries below the diagonal of a symmetric matrix appear only if they are stored.
        const unsigned *const first = A->ja + A->ia[i], *const end = A->ja + A->ia[i + 1];
        for (unsigned j = 0; j < A->n; ++j) std::printf("%s", std::find(first, end, j) != end ? "[]" : " .");
        std::printf("\n");
    }
    std::printf("\n");
}

EXPORT void smat_print_raw(smat* A)
{
    std::printf("*A     = { %d, %d, %d, %s };\n", A->m, A->n, A->nnz, A->sym ? "symmetric" : "non-symmetric");
    print_array("*A->ia", "%d", A->ia, std::size_t(A->m) + 1);
    print_array("*A->ja", "%d", A->ja, A->nnz);
    print_array("*A->a", "%e", A->a, A->nnz);
    std::printf("\n");
}

EXPORT void bmat_print_raw(bmat* B)
{
    std::printf("*B     = { %d, %d, bdim: %d, nzb: %d, %s };\n", B->m, B->n, B->bn, B->nzb, B->sym ? "symmetric" : "non-symmetric");
    print_array("*B->ia", "%d", B->ia, std::size_t(B->m) + 1);
    print_array("*B->ja", "%d", B->ja, B->nzb);
    // Here nzb counts blocks, each with bn2 numbers; the product is formed in std::size_t as it
    // may exceed 32 bits.
    print_array("*B->a", "%e", B->a, std::size_t(B->nzb) * B->bn2);
    std::printf("\n");
}

EXPORT double print_residual(smat* A, vec* x, vec* b)
{
    return or_end([&] {
        return with_values(A->is_complex, [&]<class T>() {
            const std::span<const T> solution = values<T>(*x), right = values<T>(*b);
            // multiply() writes into its target, so it gets a copy and b stays as it is for the
            // norm below.
            std::vector<T> rest(right.begin(), right.end());
            // The factors -1 and 1 make this b - Ax: for A = 2, x = 3 and b = 7 the rest is 1, and
            // the function returns 1/7.
            multiply<T>(entries<T>(*A), solution, rest, -1, 1);
            const double of_A = largest(sums_of_moduli(entries<T>(*A), Side::columns));
            vec record = view(std::span<T>(rest));
            const double of_x = vec_euclid_norm(x), of_b = vec_euclid_norm(b), of_rest = vec_euclid_norm(&record);
            log::empty_line();
            log::status("Relative residual against original matrix:  %e   |b - Ax| / |b|", of_rest / of_b);
            log::status(" Scaled  residual against original matrix:  %e   |b - Ax| / (|A| + |b|)", of_rest / (of_A + of_b));
            log::status("Backward error    against original matrix:  %e   |b - Ax| / (|A||x| + |b|)", of_rest / (of_A * of_x + of_b));
            log::empty_line();
            log::status("|A|: %e   |b|: %e   |x|: %e   |b-Ax|: %e", of_A, of_b, of_x, of_rest);
            return of_rest / of_b;
        });
    });
}

} // extern "C"
