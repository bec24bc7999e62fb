// Copies and updates between both precisions as services of their own.

#include <algorithm>
#include <cstring>

#include "api/export.h"
#include "dense/block.h"
#include "vextral_services.h"

namespace vx {

namespace {

template <class From, class To> void copy(Block<const From> a, Block<To> b)
{
    for (int j = 0; j < a.cols; ++j)
        for (int i = 0; i < a.rows; ++i) b(i, j) = To(a(i, j));
}

/// y := beta · y + alpha · x
template <class From, class To> void add(To alpha, Block<const From> x, To beta, Block<To> y)
{
    for (int j = 0; j < x.cols; ++j)
        for (int i = 0; i < x.rows; ++i) y(i, j) = beta * y(i, j) + alpha * To(x(i, j));
}

} // namespace

} // namespace vx

using vx::Block;

extern "C" {

// b and bs may be the same memory: one column at a time goes through w, the first one first when it gets narrower.
EXPORT void convert64_32_vextral_(const int* n, const int* nrhs, const double* b, double* w, float* bs)
{
    for (std::ptrdiff_t j = 0; j < *nrhs && *n > 0; ++j) {
        std::memcpy(w, b + j * *n, *n * sizeof(double));
        std::copy_n(w, *n, bs + j * *n);
    }
}

EXPORT void convert32_64_vextral_(const int* n, const int* nrhs, double* b, double* w, const float* bs)
{
    for (std::ptrdiff_t j = *nrhs - 1; j >= 0 && *n > 0; --j) {
        std::copy_n(bs + j * *n, *n, w);
        std::memcpy(b + j * *n, w, *n * sizeof(double));
    }
}

EXPORT void conv84_(const int* m, const int* n, const double* a, const int* lda, float* b, const int* ldb)
{
    vx::copy(Block<const double>(a, *m, *n, *lda), Block<float>(b, *m, *n, *ldb));
}

EXPORT void conv44_(const int* m, const int* n, const float* a, const int* lda, float* b, const int* ldb)
{
    vx::copy(Block<const float>(a, *m, *n, *lda), Block<float>(b, *m, *n, *ldb));
}

EXPORT void add48_(const int* m, const int* n, const double* alpha, const float* x, const int* ldx, const double* beta, double* y,
                   const int* ldy)
{
    vx::add(*alpha, Block<const float>(x, *m, *n, *ldx), *beta, Block<double>(y, *m, *n, *ldy));
}

EXPORT void add44_(const int* m, const int* n, const float* alpha, const float* x, const int* ldx, const float* beta, float* y,
                   const int* ldy)
{
    vx::add(*alpha, Block<const float>(x, *m, *n, *ldx), *beta, Block<float>(y, *m, *n, *ldy));
}

} // extern "C"
