#pragma once

#include <algorithm>
#include <cstring>
#include <vector>

#include "base/field.h"
#include "base/threads.h"
#include "dense/block.h"

// BLAS and LAPACK as overloads on blocks. Callers that want one thread hold a SerialBlas. Operations on empty blocks do nothing.
// What has no overload is called by its name with call(). Products, solves and factorizations throw std::bad_alloc where BLAS would find no
// memory of its own.

extern "C" {
#define VX_DECLARE(letter, T)                                                                                                  \
    void letter##gemm_(const char*, const char*, const int*, const int*, const int*, const T*, const T*, const int*,           \
                       const T*, const int*, const T*, T*, const int*);                                                        \
    void letter##trsm_(const char*, const char*, const char*, const char*, const int*, const int*, const T*, const T*,         \
                       const int*, T*, const int*);                                                                            \
    void letter##getrf_(const int*, const int*, T*, const int*, int*, int*);                                                   \
    void letter##getri_(const int*, T*, const int*, const int*, T*, const int*, int*);                                         \
    void letter##swap_(const int*, T*, const int*, T*, const int*);
VX_DECLARE(s, float)
VX_DECLARE(d, double)
VX_DECLARE(z, vx::Complex)
#undef VX_DECLARE
void dgemv_(const char*, const int*, const int*, const double*, const double*, const int*, const double*, const int*, const double*, double*,
            const int*);
void dtrmm_(const char*, const char*, const char*, const char*, const int*, const int*, const double*, const double*, const int*, double*,
            const int*);
void dtrsv_(const char*, const char*, const char*, const int*, const double*, const int*, double*, const int*);
void dgetrs_(const char*, const int*, const int*, const double*, const int*, const int*, double*, const int*, int*);
void dsytrf_(const char*, const int*, double*, const int*, int*, double*, const int*, int*);
void dsytri_(const char*, const int*, double*, const int*, const int*, double*, int*);
void dsyevr_(const char*, const char*, const char*, const int*, double*, const int*, const double*, const double*, const int*, const int*,
             const double*, int*, double*, double*, const int*, int*, double*, const int*, int*, const int*, int*);
void dggev_(const char*, const char*, const int*, double*, const int*, double*, const int*, double*, double*, double*, double*, const int*,
            double*, const int*, double*, const int*, int*);
void dgels_(const char*, const int*, const int*, const int*, double*, const int*, double*, const int*, double*, const int*, int*);
void dgelsy_(const int*, const int*, const int*, double*, const int*, double*, const int*, int*, const double*, int*, double*, const int*, int*);
void dgeev_(const char*, const char*, const int*, double*, const int*, double*, double*, double*, const int*, double*, const int*, double*,
            const int*, int*);
void dgeqrf_(const int*, const int*, double*, const int*, double*, double*, const int*, int*);
void dormqr_(const char*, const char*, const int*, const int*, const int*, const double*, const int*, const double*, double*, const int*,
             double*, const int*, int*);
void dlartg_(const double*, const double*, double*, double*, double*);
void dlartv_(const int*, double*, const int*, double*, const int*, const double*, const double*, const int*);
double dlapy2_(const double*, const double*);
void xerbla_(const char* routine, const int* position, std::size_t length);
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
    keep_room_for_blas();
    const BlasTurn turn;
    VX_PICK(gemm)(&op_a, &op_b, &c.rows, &c.cols, &inner, &alpha, a.data, &a.stride, b.data, &b.stride, &beta, c.data, &c.stride);
}

/// b := op(t)⁻¹ · b (side 'L') or b · op(t)⁻¹ (side 'R'); uplo 'L' or 'U' names the triangle of t, unit 'U' ones on its diagonal.
template <class T>
void trsm(char side, char uplo, char op, char unit, std::type_identity_t<Block<const T>> t, Block<T> b)
{
    if (b.empty()) return;
    const T one = 1;
    keep_room_for_blas();
    const BlasTurn turn;
    VX_PICK(trsm)(&side, &uplo, &op, &unit, &b.rows, &b.cols, &one, t.data, &t.stride, b.data, &b.stride);
}

/// LU with row interchanges, recorded from 1 in pivot; returns 0 or the column, from 1, whose pivot is exactly 0.
template <class T> int getrf(Block<T> a, int* pivot)
{
    int info = 0;
    if (a.empty()) return info;
    keep_room_for_blas();
    const BlasTurn turn;
    VX_PICK(getrf)(&a.rows, &a.cols, a.data, &a.stride, pivot, &info);
    return info;
}

/// Eigenvalues and right eigenvectors of a square matrix, which is lost; complex pairs lie in neighbouring columns. 0 or a failure.
inline int geev(Block<double> a, double* real, double* imaginary, Block<double> vectors)
{
    const char no = 'N', yes = 'V';
    const int one = 1, room = 8 * a.rows + 1;
    int info = 0;
    std::vector<double> work(room);
    const BlasTurn turn;
    dgeev_(&no, &yes, &a.rows, a.data, &a.stride, real, imaginary, nullptr, &one, vectors.data, &vectors.stride, work.data(), &room, &info);
    return info;
}

template <class T> void swap(int count, T* x, int x_step, T* y, int y_step)
{
    VX_PICK(swap)(&count, x, &x_step, y, &y_step);
}

#undef VX_PICK

/// Calls a routine on this thread alone. Numbers and letters are handed over by their addresses, arrays as they are.
template <class Result, class... Parameter, class... Argument> Result call(Result (*routine)(Parameter...), Argument... argument)
{
    const auto address = [](auto& it) {
        if constexpr (std::is_pointer_v<std::remove_reference_t<decltype(it)>>) return it;
        else return &it;
    };
    const SerialBlas serial;
    const BlasTurn turn;
    const NoTraps none;                                 // LAPACK divides by zero to see what comes out
    return routine(address(argument)...);
}

/// For routines that want room to work: work(room, length) calls one, first to learn the length that suits it.
template <class Work> void with_room(Work&& work)
{
    double wanted = 0;
    work(&wanted, -1);
    std::vector<double> room(std::max(std::size_t(wanted), std::size_t(1)));
    work(room.data(), int(room.size()));
}

/// Tells the error handler of LAPACK, which callers may have replaced.
inline void report_illegal_argument(const char* routine, int position) { xerbla_(routine, &position, std::strlen(routine)); }

} // namespace vx
