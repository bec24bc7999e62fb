#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

namespace vx {

/// Notices when steps that depend on x alone begin to repeat themselves: when they have converged up to rounding, or have overflown.
class Rounds {
public:
    /// To be called after each step. Returns after how many steps x is the same again, or 0.
    std::int64_t length(std::span<const double> x)
    {
        if (mark_ > 0 && std::memcmp(marked_.data(), x.data(), x.size_bytes()) == 0) return ++step_ - mark_;
        if (++step_ >= 32 && std::has_single_bit(std::uint64_t(step_))) {
            marked_.assign(x.begin(), x.end());
            mark_ = step_;
        }
        return 0;
    }

private:
    std::int64_t step_ = 0, mark_ = 0;
    std::vector<double> marked_;        // x after step `mark_`
};

/// Leaves in x what `count` steps make of it, without those that only repeat others.
template <class Step> void repeat(std::int64_t count, std::span<const double> x, Step&& step)
{
    Rounds rounds;
    for (std::int64_t k = 1; k <= count; ++k) {
        step();
        if (const std::int64_t round = rounds.length(x)) count = k + (count - k) % round;
    }
}

} // namespace vx
