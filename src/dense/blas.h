#pragma once

#include <cstring>

#include "base/field.h"
#include "dense/block.h"

// BLAS and LAPACK as overloads on blocks. This is the only file that knows their names. Callers that want one thread hold a
// SerialBlas. Operations on empty blocks do nothing.

extern "C" {
#define VX_DECLARE(letter, T)                                                                                                  \
    void letter##gemm_(const char*, const char*, const int*, const int*, const int*, const T*, const T*, const int*,           \
                       const T*, const int*, const T*, T*, const int*);                                                        \
    void letter##trsm_(const char*, const char*, const char*, const char*, const int*, const int*, const T*, const T*,         \
                       const int*, T*, const int*);                                                                            \
    void letter##potrf_(const char*, const int*, T*, const int*, int*);                                                        \
    void letter##getrf_(const int*, const int*, T*, const int*, int*, int*);                                                   \
    void letter##getri_(const int*, T*, const int*, const int*, T*, const int*, int*);                                         \
    void letter##swap_(const int*, T*, const int*, T*, const int*);
VX_DECLARE(s, float)
VX_DECLARE(d, double)
VX_DECLARE(z, vx::Complex)
#undef VX_DECLARE
void xerbla_(const char* routine, const int* position, std::size_t length);
void ssyrk_(const char*, const char*, const int*, const int*, const float*, const float*, const int*, const float*, float*, const int*);
void dsyrk_(const char*, const char*, const int*, const int*, const double*, const double*, const int*, const double*, double*, const int*);
void zherk_(const char*, const char*, const int*, const int*, const double*, const vx::Complex*, const int*, const double*, vx::Complex*, const int*);
}

namespace vx {

/// Picks the routine of a scalar type.
#define VX_PICK(name) [](auto... args) {                                                                                       \
        if constexpr (std::is_same_v<T, float>) s##name##_(args...);                                                           \
        else if constexpr (std::is_same_v<T, double>) d##name##_(args...);                                                     \
        else z##name##_(args...);                                                                                              \
    }

/// c := alpha · op(a) · op(b) + beta · c, op by the letters 'N', 'T' and 'C'.
template <class T>
void gemm(char op_a, char op_b, std::type_identity_t<T> alpha, std::type_identity_t<Block<const T>> a,
          std::type_identity_t<Block<const T>> b, std::type_identity_t<T> beta, Block<T> c)
{
    if (c.empty()) return;
    const int inner = op_a == 'N' ? a.cols : a.rows;
    VX_PICK(gemm)(&op_a, &op_b, &c.rows, &c.cols, &inner, &alpha, a.data, &a.stride, b.data, &b.stride, &beta, c.data, &c.stride);
}

/// b := op(t)⁻¹ · b (side 'L') or b · op(t)⁻¹ (side 'R'); uplo 'L' or 'U' names the triangle of t, unit 'U' ones on its diagonal.
template <class T>
void trsm(char side, char uplo, char op, char unit, std::type_identity_t<Block<const T>> t, Block<T> b)
{
    if (b.empty()) return;
    const T one = 1;
    VX_PICK(trsm)(&side, &uplo, &op, &unit, &b.rows, &b.cols, &one, t.data, &t.stride, b.data, &b.stride);
}

/// Cholesky factor into the lower triangle; returns 0 or the column, from 1, whose pivot is not positive.
template <class T> int potrf(Block<T> a)
{
    int info = 0;
    const char lower = 'L';
    if (!a.empty()) VX_PICK(potrf)(&lower, &a.rows, a.data, &a.stride, &info);
    return info;
}

/// LU with row interchanges, recorded from 1 in pivot; returns 0 or the column, from 1, whose pivot is exactly 0.
template <class T> int getrf(Block<T> a, int* pivot)
{
    int info = 0;
    if (!a.empty()) VX_PICK(getrf)(&a.rows, &a.cols, a.data, &a.stride, pivot, &info);
    return info;
}

template <class T> void swap(int count, T* x, int x_step, T* y, int y_step)
{
    VX_PICK(swap)(&count, x, &x_step, y, &y_step);
}

#undef VX_PICK

/// Tells the error handler of LAPACK, which callers may have replaced.
inline void report_illegal_argument(const char* routine, int position) { xerbla_(routine, &position, std::strlen(routine)); }

} // namespace vx
