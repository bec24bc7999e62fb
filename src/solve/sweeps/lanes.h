#pragma once

#include <cmath>
#include <complex>
#include <limits>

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
    /// The inverse is ready before a is, on which the next equation waits.
    INLINE friend void divide(Pack& a, R f)
    {
        constexpr R invertible = 4 * std::numeric_limits<R>::min();
        if (std::abs(f) > invertible) [[likely]] a.v *= 1 / f;
        else a.v /= f;
    }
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

/// Values of a single right-hand side in several equations at once. Those of several right-hand sides fill vectors already.
template <class X> struct Several {
    static constexpr int rows = 0;
};

template <class R> struct Several<Lanes<R, 1>> {
    static constexpr int rows = 4;
    using X = Lanes<R, 1>;
    typedef R Vector __attribute__((vector_size(4 * sizeof(R))));
    typedef R Stored __attribute__((vector_size(4 * sizeof(R)), aligned(sizeof(R)), may_alias));
    using Factor = Vector;

    INLINE static Vector load(const X* x, const int* row)
    {
        return Vector{x[row[0]].value.v, x[row[1]].value.v, x[row[2]].value.v, x[row[3]].value.v};
    }
    INLINE static void store(const Vector& v, X* x, const int* row)
    {
        for (int k = 0; k < rows; ++k) x[row[k]].value.v = v[k];
    }
    INLINE static Factor factor(const Vector& v) { return v; }
    INLINE static Factor factor(const X& y) { return Vector{} + y.value.v; }
    INLINE static Vector multiply(const R* values, const Factor& f) { return reinterpret_cast<const Stored&>(*values) * f; }
    INLINE static X sum(const Vector& v) { return {{(v[0] + v[1]) + (v[2] + v[3])}}; }
};

template <> struct Several<Lanes<std::complex<double>, 1>> {
    static constexpr int rows = 2;
    using X = Lanes<std::complex<double>, 1>;
    typedef double Vector __attribute__((vector_size(32)));
    typedef double Stored __attribute__((vector_size(32), aligned(8), may_alias));
    struct Factor {
        Vector real, imag;              // c, c and -d, d for each c + id
    };

    INLINE static Vector load(const X* x, const int* row)
    {
        return __builtin_shufflevector(x[row[0]].value, x[row[1]].value, 0, 1, 2, 3);
    }
    INLINE static void store(const Vector& v, X* x, const int* row)
    {
        x[row[0]].value = __builtin_shufflevector(v, v, 0, 1);
        x[row[1]].value = __builtin_shufflevector(v, v, 2, 3);
    }
    INLINE static Factor factor(const Vector& v)
    {
        return {__builtin_shufflevector(v, v, 0, 0, 2, 2), __builtin_shufflevector(v, -v, 5, 1, 7, 3)};
    }
    INLINE static Factor factor(const X& y) { return factor(__builtin_shufflevector(y.value, y.value, 0, 1, 0, 1)); }
    INLINE static Vector multiply(const std::complex<double>* values, const Factor& f)
    {
        const Vector v = reinterpret_cast<const Stored&>(*values);
        return v * f.real + __builtin_shufflevector(v, v, 1, 0, 3, 2) * f.imag;
    }
    INLINE static X sum(const Vector& v) { return {X::Pair{v[0] + v[2], v[1] + v[3]}}; }
};

} // namespace vx
