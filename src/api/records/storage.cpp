// The sparse matrices of zema.h: making, copying, transposing, sorting rows, where indices begin.

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"
#include "base/log.h"

using namespace vx;

// Makes, wraps, copies, transposes and resizes sparse matrices for C programs. The constructors
// turn a type code into two flags and pass them to new_matrix together with the room wanted and
// the number of doubles per entry: 0 for structure alone, 1 for real and 2 for complex values.
// Work that allocates runs inside or_end. Matrices made from the caller's arrays keep those
// arrays, while the copying functions leave their argument as it was.
#define REQUIRE_TYPE(type) REQUIRE(type == 0 || type == 1 || type == 2 || type == 3)

namespace {

/// What the codes 0 .. 3 of the constructors say.
bool is_triangle(unsigned type) { return type & 1; }
// Code 0 is a full real matrix, 1 a real triangle, 2 a full complex matrix and 3 a complex
// triangle: the low bit tells the shape, the other one the kind.
bool is_complex(unsigned type) { return type > 1; }

// Builds a matrix around the caller's arrays without copying them, so the caller must not free
// them while the matrix is in use.
smat* wrapped(unsigned m, unsigned n, unsigned* ia, unsigned* ja, double* a, unsigned sym, bool is_complex, unsigned base_index)
{
    REQUIRE(base_index == 0 || base_index == 1);
    smat* const mat = or_end([&] { return new_matrix(m, n, sym, is_complex); });
    // new_matrix made row starts of its own, which would leak once the caller's array takes their
    // place.
    std::free(mat->ia);
    mat->sym = sym;
    mat->ia = ia;
    mat->ja = ja;
    mat->a = a;
    // Read while ia still counts from the caller's base: with base 1 and 5 entries, ia[m] is 6.
    // After the change of indexing the subtraction would give one too few.
    mat->nnz = ia[m] - base_index;
    if (base_index == 1) to_c_indexing(mat);
    return mat;
}

/// Room for 14 times as many entries as a matrix has, or for as many as there is memory.
smat* new_factor(unsigned m, unsigned n, unsigned nnz, unsigned type)
{
    // Starts at 15 times nnz and goes down by one after a failed allocation. With 1000 entries, if
    // 15000 don't fit but 14000 do, the matrix is then cut to 13000.
    for (unsigned fill = 15; fill > 0; --fill) {
        smat* result;
        try {
            result = new_matrix(m, n, std::size_t(fill) * nnz, is_triangle(type), is_complex(type), is_complex(type) ? 2 : 1);
        } catch (const std::bad_alloc&) {
            // Only a lack of memory leads to a smaller try; other exceptions leave the function.
            LOG_DEBUG("Trying to allocate matrix with fill-in of %d ... failed", int(fill));
            continue;
        }
        LOG_DEBUG("Trying to allocate matrix with fill-in of %d ... success", int(fill));
        LOG_DEBUG("Re-allocate matrix with fill-in of %d ... ", int(fill));
        // At 2 or 1 times the entries there is little to give back, so the matrix keeps all it
        // got.
        if (fill > 2) {                 // leaves something for others
            LOG_DEBUG("Re-allocate matrix with final fill-in of %d ... ", int(fill) - 1);
            resize(result, (fill - 1) * nnz);
        }
        return result;
    }
    throw std::bad_alloc();
}

} // namespace

extern "C" {

EXPORT smat* smat_new(unsigned m, unsigned n, unsigned type)
{
    return or_end([&] { return new_matrix(m, n, is_triangle(type), is_complex(type)); });
}

EXPORT smat* smat_new_cpx(unsigned m, unsigned n, unsigned sym)
{
    smat* const mat = or_end([&] { return new_matrix(m, n, sym, true); });
    mat->sym = sym;
    return mat;
}

// Zero doubles per entry: the matrix gets room for row starts and columns but none for values.
EXPORT smat* smat_new_nnz_struct(unsigned m, unsigned n, unsigned nnz, unsigned type)
{
    REQUIRE_TYPE(type);
    return or_end([&] { return new_matrix(m, n, nnz, is_triangle(type), is_complex(type), 0); });
}

EXPORT smat* smat_new_nnz(unsigned m, unsigned n, unsigned nnz, unsigned type)
{
    REQUIRE_TYPE(type);
    return or_end([&] { return new_matrix(m, n, nnz, is_triangle(type), is_complex(type), is_complex(type) ? 2 : 1); });
}

EXPORT smat* Lmat_new_nnz(unsigned m, unsigned n, unsigned nnz, unsigned type)
{
    return or_end([&] { return new_factor(m, n, nnz, type); });
}

EXPORT smat* smat_new_from(unsigned m, unsigned n, unsigned* ia, unsigned* ja, double* a, unsigned type, unsigned base_index)
{
    return wrapped(m, n, ia, ja, a, is_triangle(type), is_complex(type), base_index);
}

EXPORT smat* smat_new_from_cpx(unsigned m, unsigned n, unsigned* ia, unsigned* ja, double* a, unsigned sym, unsigned base_index)
{
    return wrapped(m, n, ia, ja, a, sym, true, base_index);
}

// Returns the column array as it is after resizing. It may have moved, so pointers taken from the
// matrix earlier have to be read again.
EXPORT unsigned* smat_realloc(smat* A, unsigned nnz)
{
    or_end([&] { resize(A, nnz); });
    return A->ja;
}

EXPORT void smat_free(smat* A)
{
    if (!A) log::warning("Trying to free NULL matrix.");
    release(A);
}

EXPORT smat* smat_copy(smat* A)
{
    return or_end([&] { return new_copy(*A); });
}

EXPORT smat* smat_copy_structure(smat* A)
{
    return or_end([&] { return new_copy(*A, false); });
}

EXPORT smat* smat_complex_to_real(smat* A)
{
    // A matrix that has only its structure is refused, since there would be no real parts to take.
    require_values(*A);
    smat* const result = or_end([&] { return new_matrix(A->m, A->n, A->nnz, A->sym, false, 1); });
    std::copy_n(A->ia, std::size_t(A->m) + 1, result->ia);
    std::copy_n(A->ja, A->nnz, result->ja);
    // The step is the number of doubles per entry: a complex matrix gives doubles 0, 2, 4 and so
    // on, the real parts, and a real one is copied whole.
    for (std::size_t k = 0; k < A->nnz; ++k) result->a[k] = A->a[k * parts(*A)];
    return result;
}

EXPORT smat* smat_copy_trans(smat* A)
{
    return or_end([&] { return new_transposed(*A); });
}

EXPORT void smat_trans(smat* A)
{
    // The transposed matrix is complete before A is replaced, so A can be read to its end and the
    // caller's pointer stays valid.
    or_end([&] { replace(A, new_transposed(*A)); });
}

EXPORT void sort_row_qs(smat* A, unsigned row, unsigned with_values) { sort_row(A, row, with_values); }
ALIAS(sort_row_insert, sort_row_qs)

EXPORT unsigned smat_to_c_indexing(smat* mat)
{
    to_c_indexing(mat);
    return mat->nnz;
}

EXPORT unsigned smat_to_fortran_indexing(smat* mat)
{
    to_fortran_indexing(mat);
    return mat->nnz;
}

} // extern "C"
