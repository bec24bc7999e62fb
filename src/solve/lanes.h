#pragma once

#include <complex>

#include "base/field.h"
#include "base/vectorized.h"

// The values of one equation in K right-hand sides, worked on together. With K = 1 all this is plain scalar arithmetic.

namespace vx {

/// K real numbers: a vector of 32 bytes or two halves. Longer vectors win nothing, and where the processor has none, code for
/// them is poor.
template <class R, int K> struct Pack {
    Pack<R, K / 2> low, high;

    R& operator[](int k) { return k < K / 2 ? low[k] : high[k - K / 2]; }
    INLINE friend void subtract(Pack& a, R f, const Pack& b)
    {
        subtract(a.low, f, b.low);
        subtract(a.high, f, b.high);
    }
    INLINE friend void divide(Pack& a, R f)
    {
        divide(a.low, f);
        divide(a.high, f);
    }
    INLINE friend void multiply(Pack& a, R f)
    {
        multiply(a.low, f);
        multiply(a.high, f);
    }
};

template <class R, int K> requires(K > 1 && K * sizeof(R) <= 32) struct alignas(K * sizeof(R)) Pack<R, K> {
    typedef R Vector __attribute__((vector_size(K * sizeof(R)), may_alias));
    Vector v;

    R& operator[](int k) { return reinterpret_cast<R*>(this)[k]; }
    INLINE friend void subtract(Pack& a, R f, const Pack& b) { a.v -= f * b.v; }
    INLINE friend void divide(Pack& a, R f) { a.v /= f; }
    INLINE friend void multiply(Pack& a, R f) { a.v *= f; }
};

template <class R> struct Pack<R, 1> {
    R v;

    R& operator[](int) { return v; }
    INLINE friend void subtract(Pack& a, R f, const Pack& b) { a.v -= f * b.v; }
    INLINE friend void divide(Pack& a, R f) { a.v /= f; }
    INLINE friend void multiply(Pack& a, R f) { a.v *= f; }
};

template <class T, int K> struct Lanes {
    using Real = T;
    Pack<T, K> value;

    T get(int k) { return value[k]; }
    void set(int k, T x) { value[k] = x; }
    void conjugate() {}

    /// a -= f · b
    INLINE friend void subtract(Lanes& a, T f, const Lanes& b) { subtract(a.value, f, b.value); }
    INLINE friend void divide(Lanes& a, T f) { divide(a.value, f); }
};

/// What a division by c + id takes, by the larger part first, so that nothing overflows on the way.
template <class R> struct Divisor {
    bool real;                  // c is the larger part
    R ratio, inverse;           // of the smaller part to the larger one; 1 / (larger + ratio · smaller)

    INLINE explicit Divisor(const std::complex<R>& f)
        : real(std::abs(f.real()) >= std::abs(f.imag())), ratio(real ? f.imag() / f.real() : f.real() / f.imag()),
          inverse(1 / (real ? f.real() + ratio * f.imag() : f.imag() + ratio * f.real()))
    {
    }
};

template <class R, int K> struct Lanes<std::complex<R>, K> {
    using Real = R;
    using T = std::complex<R>;
    Pack<R, K> real, imag;

    T get(int k) { return {real[k], imag[k]}; }
    void set(int k, T x)
    {
        real[k] = x.real();
        imag[k] = x.imag();
    }
    void conjugate()
    {
        for (int k = 0; k < K; ++k) imag[k] = -imag[k];
    }

    INLINE friend void subtract(Lanes& a, T f, const Lanes& b)
    {
        subtract(a.real, f.real(), b.real);
        subtract(a.real, -f.imag(), b.imag);
        subtract(a.imag, f.real(), b.imag);
        subtract(a.imag, f.imag(), b.real);
    }
    INLINE friend void divide(Lanes& a, T f)
    {
        const auto [real, ratio, inverse] = Divisor<R>(f);
        const Lanes b = a;
        if (!real) std::swap(a.real, a.imag);                   // (x + iy) / (c + id) = (y - ix) / (d - ic)
        subtract(a.real, -ratio, real ? b.imag : b.real);
        subtract(a.imag, ratio, real ? b.real : b.imag);
        multiply(a.real, inverse);
        multiply(a.imag, real ? inverse : -inverse);
    }
};

/// A single complex value fits in one vector, which takes half as many instructions.
template <> struct Lanes<std::complex<double>, 1> {
    using Real = double;
    using T = std::complex<double>;
    typedef double Pair __attribute__((vector_size(16), may_alias));
    Pair value;

    T get(int) { return {value[0], value[1]}; }
    void set(int, T x) { value = Pair{x.real(), x.imag()}; }
    void conjugate() { value[1] = -value[1]; }

    INLINE friend void subtract(Lanes& a, const T& f, const Lanes& b)
    {
        a.value -= f.real() * b.value;
        a.value -= Pair{-f.imag(), f.imag()} * Pair{b.value[1], b.value[0]};
    }
    INLINE friend void divide(Lanes& a, const T& f)
    {
        const auto [real, ratio, inverse] = Divisor<double>(f);
        const Pair turned = {a.value[1], -a.value[0]};           // a / i
        a.value = real ? a.value + ratio * turned : turned + ratio * a.value;
        a.value *= inverse;
    }
};

} // namespace vx
