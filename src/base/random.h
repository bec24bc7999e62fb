#pragma once

#include <bit>
#include <cstdint>

namespace vx {

/// Equal numbers give equal results; those of others have nothing to do with each other.
inline std::uint64_t mixed(std::uint64_t x)
{
    x = (x + 1) * 0x9e3779b97f4a7c15;
    x = (x ^ (x >> 32)) * 0xd6e8feb86659fd93;
    return x ^ (x >> 32);
}

/// The random number of this index, always the same one, whichever thread asks: a modulus from `least` to `most`, either sign.
inline double random_number(std::uint64_t index, double least, double most)
{
    const std::uint64_t bits = mixed(index);
    const double modulus = least + (most - least) * double(bits >> 40) * 0x1p-24;
    return std::bit_cast<double>(std::bit_cast<std::uint64_t>(modulus) | bits << 63);       // no branch, which would be missed half of the time
}

} // namespace vx
