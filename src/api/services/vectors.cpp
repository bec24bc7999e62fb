// Vector operations as services of their own.

#include "api/export.h"
#include "api/services/values.h"
#include "base/vector.h"
#include "vextral_services.h"

namespace vx {

namespace {

template <class T> void clear(std::int64_t n, T* x)
{
    for_each_index(n, [=](std::int64_t i) { x[i] = 0; });
}

// Adds step to x and returns the sum of the magnitudes of step, not of the new x. For complex
// values the magnitude is the modulus, so one step of 3 + 4i counts as 5.
template <class T> double add(std::int64_t n, const T* step, T* x)
{
    for_each_index(n, [=](std::int64_t i) { x[i] += step[i]; });
    return sum(n, [=](std::int64_t i) { return std::abs(step[i]); });
}

} // namespace

} // namespace vx

using vx::for_each_index;
using Index = std::int64_t;

extern "C" {

EXPORT void pvclri_(const int* n, int* x) { vx::clear(*n, x); }
EXPORT void pvclrr_(const int* n, double* x) { vx::clear(*n, x); }
EXPORT void pvclrr_32_(const int* n, float* x) { vx::clear(*n, x); }

EXPORT void pvmovxy_(const int* n, const double* x, double* y) { vx::copy(*n, x, y); }
EXPORT void pvmovxy_32_(const int* n, const float* x, float* y) { vx::copy(*n, x, y); }
EXPORT void pi4movxy_(const int* n, const int* x, int* y) { vx::copy(*n, x, y); }
// n is 64 bits wide here and in pjmovxy_, while the functions around them take an int. The width
// of n and that of the values are independent of each other.
EXPORT void pj4movxy_(const Index* n, const int* x, int* y) { vx::copy(*n, x, y); }
EXPORT void pimovxy_(const int* n, const Index* x, Index* y) { vx::copy(*n, x, y); }
EXPORT void pjmovxy_(const Index* n, const Index* x, Index* y) { vx::copy(*n, x, y); }
EXPORT void pi4mrvxy_(const int* n, const int* x, int* y) { std::copy_n(x, *n, y); }
EXPORT void pimrvxy_(const int* n, const Index* x, Index* y) { std::copy_n(x, *n, y); }

// alpha is read once, before the loop, and its value is copied into the lambda. Here y is updated;
// in pvrxayx_ below it is x that gets scaled and overwritten.
EXPORT void pvrmxay_(const int* n, const double* alpha, const double* x, double* y)
{
    for_each_index(*n, [=, a = *alpha](Index i) { y[i] += a * x[i]; });
}

EXPORT void pvrxayx_(const int* n, const double* alpha, double* x, const double* y)
{
    for_each_index(*n, [=, a = *alpha](Index i) { x[i] = y[i] + a * x[i]; });
}

EXPORT void pvaxyrz_(const int* n, const double* x, const double* y, double* z)
{
    for_each_index(*n, [=](Index i) { z[i] = x[i] + y[i]; });
}

EXPORT void pvaxyry_(const int* n, const double* x, double* y) { for_each_index(*n, [=](Index i) { y[i] += x[i]; }); }
EXPORT void pvsxyry_(const int* n, const double* x, double* y) { for_each_index(*n, [=](Index i) { y[i] -= x[i]; }); }

EXPORT double pdscap1_(const int* n, const double* x, const double* y)
{
    return vx::sum(*n, [=](Index i) { return x[i] * y[i]; });
}

// This is the square of the norm, with no root taken: {3, 4} gives 25. cnorm2_ returns a square as
// well.
EXPORT double pvnorm2_(const int* n, const double* x) { return pdscap1_(n, x, x); }

// In the complex functions n counts pairs, so the arrays hold 2 * n real values.
EXPORT void cclrr_(const int* n, double* x) { vx::clear(*n, vx::complex(x)); }
EXPORT void cmovxy_(const int* n, const double* x, double* y) { vx::copy(*n, vx::complex(x), vx::complex(y)); }
EXPORT double cnorm2_(const int* n, const double* x) { return vx::square_norm(*n, vx::complex(x)); }
EXPORT void realvextral_(const double* z, double* re) { *re = *z; }
// The product is returned by value as a plain pair, since a C++ complex type has no place in a
// function with C linkage.
EXPORT vextral_complex zscap1_(const int* n, const double* x, const double* y)
{
    const vx::Complex product = vx::dot(*n, vx::complex(x), vx::complex(y));
    return {product.real(), product.imag()};
}

// *sum tells how large the step was: dx {3, -4} gives 7, whatever x was.
EXPORT void sum8_16_(const int* n, const double* dx, double* x, double* sum) { *sum = vx::add(*n, dx, x); }
EXPORT void c_sum16_32_(const int* n, const double* dx, double* x, double* sum)
{
    *sum = vx::add(*n, vx::complex(dx), vx::complex(x));
}

} // extern "C"

// Both sides are arrays of double whatever the direction, so a conversion is a plain copy and one
// function serves both.
ALIAS(conv8_16_, pvmovxy_)
ALIAS(conv16_8_, pvmovxy_)
ALIAS(c_conv16_32_, cmovxy_)
ALIAS(c_conv32_16_, cmovxy_)
