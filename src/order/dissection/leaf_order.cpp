#include "order/dissection/leaf_order.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <numeric>
#include <utility>

#include "base/vectorized.h"

namespace vx::dissection {

namespace {

constexpr std::int64_t gone = std::numeric_limits<std::int64_t>::max();         // cost of vertices that are eliminated or merged into others

} // namespace

void LeafOrder::reset(int n, std::span<const int> weight)
{
    const int all = int(weight.size());
    int unit = 0, heaviest = 1;
    for (const int w : weight) unit = std::gcd(unit, w), heaviest = std::max(heaviest, w);
    n_ = n;
    words_ = (all + 63) / 64;
    bits_ = std::bit_width(unsigned(heaviest / unit));
    rows_.assign(std::size_t(n) * words_, 0);
    left_.assign(words_, 0);
    planes_.assign(std::size_t(bits_) * words_, 0);
    weight_.resize(n);
    key_.assign(n, 0);
    for (int v = 0; v < all; ++v) {
        insert(left_.data(), v);
        for (int b = 0; b < bits_; ++b)
            if (weight[v] / unit >> b & 1) insert(planes_.data() + std::size_t(b) * words_, v);
    }
    for (int v = 0; v < n; ++v) {
        insert(row(v), v);
        weight_[v] = weight[v] / unit;
    }
    degree_.resize(n);
    cost_.assign(n, 0);
    next_.assign(n, -1);
    last_.resize(n);
    std::iota(last_.begin(), last_.end(), 0);
    latest_.fill(0);
    order_.clear();
    clique_ = 0;
}

/// row := (row ∪ other) ∩ left
VECTORIZED LeafOrder::Print LeafOrder::unite(Word* row, const Word* other, const Word* left, const Word* planes, int words, int bits)
{
    Print print{0, 0};
    for (int k = 0; k < words; ++k) {
        const Word word = row[k] = (row[k] | other[k]) & left[k];
        print.key = (print.key ^ word) * 0x9e3779b97f4a7c15;
        for (int b = 0; b < bits; ++b) print.weight += std::popcount(word & planes[b * words + k]) << b;
    }
    print.key ^= print.key >> 32;
    return print;
}

/// Gives v the neighbours of an eliminated vertex.
void LeafOrder::renew(int v, const Word* pivot)
{
    const Print print = unite(row(v), pivot, left_.data(), planes_.data(), words_, bits_);
    key_[v] = print.key;
    if (merge_with_equal(v, print.key)) return;
    degree_[v] = print.weight - weight_[v];
    rate(v);
}

/// All pairs of neighbours may be new to each other but those in the clique, of which half are taken off: bench/solve finds less fill then
/// than with the degree alone or all of them.
void LeafOrder::rate(int v)
{
    const std::int64_t degree = degree_[v], known = std::max(clique_ - weight_[v], 0);
    cost_[v] = 2 * degree * degree - known * known;
}

/// Vertices with the same neighbours go together.
bool LeafOrder::merge_with_equal(int v, Word key)
{
    const int u = std::exchange(latest_[key % latest_.size()], v);
    if (u == v || cost_[u] == gone || key_[u] != key || !std::equal(row(v), row(v) + words_, row(u))) return false;
    latest_[key % latest_.size()] = u;
    degree_[u] -= weight_[v];
    weight_[u] += weight_[v];
    rate(u);
    cost_[v] = gone;
    next_[last_[u]] = v;
    last_[u] = last_[v];
    return true;
}

void LeafOrder::eliminate(int v)
{
    clique_ = degree_[v];
    cost_[v] = gone;
    for (int u = v; u >= 0; u = next_[u]) {
        order_.push_back(u);
        left_[u / 64] &= ~(Word(1) << u % 64);
    }
    for (int k = 0; 64 * k < n_; ++k)
        for (Word rest = row(v)[k] & left_[k]; rest != 0; rest &= rest - 1)
            if (const int u = 64 * k + std::countr_zero(rest); u < n_ && cost_[u] != gone) renew(u, row(v));
}

std::span<const int> LeafOrder::order()
{
    for (int v = 0; v < n_; ++v) renew(v, row(v));
    while (int(order_.size()) < n_) eliminate(int(std::ranges::min_element(cost_) - cost_.begin()));
    return order_;
}

} // namespace vx::dissection
