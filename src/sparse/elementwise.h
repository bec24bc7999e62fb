#pragma once

#include <cmath>
#include <cstddef>

#include "base/field.h"
#include "base/vectorized.h"

namespace vx {

// Loops over the entries of vectors, in the caller's thread. The formulas are lambdas that are marked INLINED; they must not throw.
// Sources that include this are compiled with -ffp-contract=off: then all processors give the same bits.

/// y[k] := formula(x[k]...). An x may be y itself, but must not overlap it otherwise.
template <class T, class Formula, class... X> VECTORIZED void set_each(std::size_t n, T* y, Formula formula, const X*... x)
{
    #pragma omp simd
    for (std::size_t k = 0; k < n; ++k) y[k] = formula(x[k]...);
}

/// Complex vectors have one version: g++ 12 fuses products in the others, whatever it is told.
template <class Formula, class... X> void set_each(std::size_t n, Complex* y, Formula formula, const X*... x)
{
    #pragma omp simd
    for (std::size_t k = 0; k < n; ++k) y[k] = formula(x[k]...);
}

/// result := step(result, x[k]...) for k = 0, 1, ...
template <class T, class Step, class... X> VECTORIZED T fold(std::size_t n, T result, Step step, const X*... x)
{
    for (std::size_t k = 0; k < n; ++k) result = step(result, x[k]...);
    return result;
}

/// a b + sum; for real numbers with one rounding.
INLINE double add_product(double a, double b, double sum) { return std::fma(a, b, sum); }
INLINE Complex add_product(Complex a, Complex b, Complex sum) { return sum + a * b; }

} // namespace vx
