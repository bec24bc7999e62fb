#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

#include "base/buffer.h"
#include "base/field.h"
#include "base/threads.h"

namespace vx {

/// Below this many elements threads cost more than they save: little on an idle machine, but when other programs keep some cores
/// busy, a parallel region waits many milliseconds for its last thread.
inline constexpr std::int64_t long_vector = 1000000;

/// How many threads of the caller's default team so many elements are worth.
inline int threads_for(std::int64_t count)
{
    constexpr double in_a_millisecond = 1e6;
    return count > long_vector ? worthwhile_threads(allowed_threads(), count / in_a_millisecond) : 1;
}

/// Runs work(i) for i = 0 .. count-1, long counts on the caller's default team.
template <class Work> void for_each_index(std::int64_t count, Work&& work)
{
    for_each_on_team(threads_for(count), count, work);
}

/// Several sums that are made in one pass.
template <class T, int count> struct Sums {
    T value[count] = {};

    T operator[](int k) const { return value[k]; }
    Sums& operator+=(const Sums& other)
    {
        for (int k = 0; k < count; ++k) value[k] += other.value[k];
        return *this;
    }
    friend Sums operator+(Sums a, const Sums& b) { return a += b; }
};

/// The sum of term(i) for i = 0 .. count-1, numbers or Sums; each term is asked for once. They are added in pieces whose number
/// depends on count alone, so the result has the same bits for every team.
template <class Term> auto sum(std::int64_t count, Term&& term, int threads)
{
    using Result = std::decay_t<decltype(term(count))>;
    constexpr int most_pieces = 128;
    const std::int64_t length = std::max<std::int64_t>((count + most_pieces - 1) / most_pieces, 2500);
    const auto piece = [&](int k) {
        const std::int64_t end = std::min((k + 1) * length, count);
        Result lanes[4] = {};       // four sums side by side: one would wait for each addition
        std::int64_t i = k * length;
        for (; i + 4 <= end; i += 4)
            for (int lane = 0; lane < 4; ++lane) lanes[lane] += term(i + lane);
        for (; i < end; ++i) lanes[0] += term(i);
        return (lanes[0] + lanes[1]) + (lanes[2] + lanes[3]);
    };
    Result total = {};
    if (count <= length) return total + piece(0);
    Result pieces[most_pieces] = {};
    for_each_on_team(threads, most_pieces, [&](int k) { pieces[k] = piece(k); });
    for (const Result& part : pieces) total += part;
    return total;
}
template <class Term> auto sum(std::int64_t count, Term&& term)
{
    return sum(count, term, threads_for(count));
}

inline bool is_finite(std::int64_t count, const double* x) { return sum(count, [=](std::int64_t i) { return 0 * x[i]; }) == 0; }

template <class T> void copy(std::int64_t n, const T* from, T* to)
{
    for_each_index(n, [=](std::int64_t i) { to[i] = from[i]; });
}

/// Right-hand sides that stay readable when solutions take their place.
class RightSides {
public:
    RightSides(std::int64_t size, const double* b, const double* x) : kept_(b == x ? size : 0), b_(b == x ? kept_.data() : b)
    {
        if (b == x) copy(size, b, kept_.data());
    }
    operator const double*() const { return b_; }

private:
    Buffer<double> kept_;
    const double* b_;
};

/// Σ x·y; complex values are not conjugated.
template <class T> T dot(std::int64_t n, const T* x, const T* y)
{
    return sum(n, [=](std::int64_t i) { return x[i] * y[i]; });
}

template <class T> double square_norm(std::int64_t n, const T* x)
{
    return sum(n, [=](std::int64_t i) { return std::norm(x[i]); });
}

inline double conjugate(double x) { return x; }
inline Complex conjugate(Complex x) { return std::conj(x); }

/// Nothing can be divided by such a number.
template <class T> bool is_useless(T x) { return x == T(0) || !std::isfinite(std::abs(x)); }

/// √Σ|x|² where squares may be too large or too small to exist. squares(unit): their sum once all x are divided by the unit; largest(): the
/// largest |x|. Only asked for when needed.
template <class Squares, class Largest> double root_of_squares(Squares&& squares, Largest&& largest)
{
    const NoTraps none;
    const double plain = squares(1.0);
    constexpr double least_exact = 1e-280;          // below, digits are missing
    if (!(plain <= least_exact || std::isinf(plain))) return std::sqrt(plain);
    const double size = largest();
    if (size == 0 || std::isinf(size)) return size;
    const double unit = std::ldexp(1, std::ilogb(size));
    return unit * std::sqrt(squares(unit));
}

template <class T> double largest(std::span<const T> x)
{
    double result = 0;
    for (const T value : x) result = std::max(result, std::abs(value));
    return result;
}
template <class T> double largest(const std::vector<T>& x) { return largest(std::span<const T>(x)); }

template <class T> double norm(std::span<const T> x)
{
    const auto squares = [x, n = std::int64_t(x.size())](double unit) {
        return unit == 1 ? square_norm(n, x.data()) : sum(n, [=](std::int64_t i) { return std::norm(x[i] / unit); });
    };
    return root_of_squares(squares, [x] { return largest(x); });
}
template <class T> double norm(const std::vector<T>& x) { return norm(std::span<const T>(x)); }

} // namespace vx
