#pragma once

#include <array>
#include <cstddef>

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

} // namespace vx
