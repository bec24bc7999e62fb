#pragma once

#include <array>
#include <cstddef>

#include "base/field.h"

namespace vx {

/// The products of `width` columns, whose values stand side by side, with the part of x that belongs to their rows. There are several sums
/// at a time, since one would wait for each addition.
template <std::size_t width, class T, class V, class Place>
inline std::array<T, width> sparse_dot(const V* l, const Place* place, int size, const T* x)
{
    constexpr std::size_t lanes = 4;
    std::array<T, width * lanes> sum{};
    int i = 0;
    for (; i + int(lanes) <= size; i += lanes)
        for (std::size_t k = 0; k < width * lanes; ++k) sum[k] += T(l[width * i + k]) * x[place[i + k / width]];
    for (; i < size; ++i)
        for (std::size_t k = 0; k < width; ++k) sum[k] += T(l[width * i + k]) * x[place[i]];
    std::array<T, width> result{};
    for (std::size_t k = 0; k < width * lanes; ++k) result[k % width] += sum[k];
    return result;
}

typedef double Pair __attribute__((vector_size(16)));
typedef double StoredPair __attribute__((vector_size(16), aligned(8), may_alias));

/// sparse_dot() for complex values. Both parts of l multiply both parts of x; what belongs together is put together once, at the end.
template <std::size_t width, class V, class Place>
inline std::array<Complex, width> sparse_dot(const V* l, const Place* place, int size, const Complex* x)
{
    constexpr std::size_t lanes = 2;
    Pair real[width * lanes] = {}, imaginary[width * lanes] = {};
    const auto add = [&](int i, std::size_t k) {
        const Pair part = reinterpret_cast<const StoredPair&>(x[place[i + k / width]]);
        real[k] += double(l[width * i + k].real()) * part;
        imaginary[k] += double(l[width * i + k].imag()) * part;
    };
    int i = 0;
    for (; i + int(lanes) <= size; i += lanes)
        for (std::size_t k = 0; k < width * lanes; ++k) add(i, k);
    for (; i < size; ++i)
        for (std::size_t k = 0; k < width; ++k) add(i, k);
    std::array<Complex, width> result{};
    for (std::size_t k = 0; k < width * lanes; ++k)
        result[k % width] += Complex(real[k][0] - imaginary[k][1], real[k][1] + imaginary[k][0]);
    return result;
}

/// Takes multiples of a number from others: y -= l · x.
template <class T> struct Multiples {
    explicit Multiples(T x) : x(x) {}
    template <class V> T operator()(V l) const { return T(l) * x; }
    static void subtract(T product, T& y) { y -= product; }

    T x;
};
template <> struct Multiples<Complex> {
    explicit Multiples(Complex x) : x{x.real(), x.imag()}, turned{-x.imag(), x.real()} {}
    template <class V> Pair operator()(V l) const { return double(l.real()) * x + double(l.imag()) * turned; }
    static void subtract(Pair product, Complex& y) { reinterpret_cast<StoredPair&>(y) -= product; }

    Pair x, turned;
};

} // namespace vx
