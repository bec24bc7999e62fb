#include "sparse/fingerprint.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <vector>

#include "base/threads.h"
#include "base/vectorized.h"

namespace vx {

namespace {

typedef std::uint32_t Word __attribute__((may_alias));

/// Products never carry high bits down, and two signs that change would cancel each other. So high bits count below, too.
INLINE std::uint32_t spread(Word word) { return word ^ (word >> 16); }

constexpr int lanes = 32;
constexpr std::uint32_t factor = 0x9e3779b1;

/// Powers of the factor. They are odd, so that no product with one loses a bit.
constexpr std::array<std::uint32_t, lanes> weights = [] {
    std::array<std::uint32_t, lanes> result{factor};
    for (int lane = 1; lane < lanes; ++lane) result[lane] = result[lane - 1] * factor;
    return result;
}();

/// Sums of powers of an odd number times the words, many side by side.
VECTORIZED std::uint64_t digest_piece(const Word* words, std::size_t count)
{
    std::uint32_t sum[lanes] = {};
    const auto add = [&](const Word* next) INLINED {
        for (int lane = 0; lane < lanes; ++lane) sum[lane] = sum[lane] * factor + spread(next[lane]);
    };
    std::size_t k = 0;
    for (; k + lanes <= count; k += lanes) add(words + k);
    Word rest[lanes] = {};
    std::copy(words + k, words + count, rest);
    add(rest);
    std::uint64_t result = count;
    for (int lane = 0; lane < lanes; ++lane) result += std::uint64_t(sum[lane]) * weights[lane];
    return result;
}

} // namespace

// Pieces of one length, whatever the number of threads.
std::uint64_t digest(const void* data, std::size_t bytes, const std::function<void(std::size_t)>& also)
{
    constexpr std::size_t length = piece_bytes / sizeof(Word), worth_a_team = 16 * piece_bytes;
    constexpr double in_a_millisecond = 1e7;
    const auto* words = static_cast<const Word*>(data);
    const std::size_t count = bytes / sizeof *words, pieces = std::max<std::size_t>((count + length - 1) / length, 1);
    if (pieces == 1) {                                  // needs no memory
        if (also) also(0);
        return digest_piece(words, count);
    }
    std::vector<std::uint64_t> piece(pieces);
    for_each_on_team(bytes < worth_a_team ? 1 : worthwhile_threads(std::min(allowed_threads(), 4), bytes / in_a_millisecond), pieces, [&](std::size_t k) {
        piece[k] = digest_piece(words + k * length, std::min(length, count - k * length));
        if (also) also(k);
    });
    return digest_piece(reinterpret_cast<const Word*>(piece.data()), 2 * pieces);
}

PatternPrint::PatternPrint(const Rows& rows)
    : n_(rows.n), entries_(rows.entries()), starts_(digest(rows.start, (rows.n + std::size_t(1)) * sizeof(int))),
      columns_(digest(rows.index, entries_ * sizeof(int)))
{
}

bool PatternPrint::matches(const Rows& rows) const
{
    if (rows.n != n_ || rows.first(0) != 0 || rows.entries() != entries_) return false;
    return digest(rows.start, (n_ + std::size_t(1)) * sizeof(int)) == starts_ && digest(rows.index, entries_ * sizeof(int)) == columns_;
}

} // namespace vx
