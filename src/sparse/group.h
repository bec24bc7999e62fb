#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <new>
#include <numeric>
#include <span>
#include <utility>
#include <vector>

#include "base/threads.h"

namespace vx {

/// How many threads are worth their start for a pass over so many items, or a task where they wait for it. Such passes wait for the memory:
/// four get nearly all of it.
inline int chunks_for(int threads, std::size_t items)
{
    const std::size_t worth_a_thread = waiting_threads > 1 ? 50000 : 200000;
    const int chunks = int(std::clamp<std::size_t>(items / worth_a_thread, 1, std::min(team_size(threads), 4)));
    return waiting_threads > 1 ? chunks : worthwhile_threads(chunks, double(items) / worth_a_thread);
}

/// Cuts the rows between start[0] and start[rows] into chunks with about equally many items: chunk c begins with row cuts[c].
template <class Index> std::vector<int> even_cuts(std::span<const Index> start, int chunks)
{
    std::vector<int> cuts(chunks + 1);
    for (int c = 1; c < chunks; ++c)
        cuts[c] = int(std::lower_bound(start.begin(), start.end(), start[0] + (start.back() - start[0]) / chunks * c) - start.begin());
    cuts[chunks] = int(start.size()) - 1;
    return cuts;
}

/// Items sorted by key, those of one key in the order in which they are produced.
///
/// deal(chunk, next, visit) calls visit(next[key]++, item...) for the items of one chunk, in order and twice the same. start[key]
/// becomes the place of the first item with this key. Between both rounds allocate(count) makes room, then store(place, item...)
/// gets every item. The chunks work in parallel; the result is the same for any number of them. More items than an Index can tell
/// are refused.
template <class Index, class Deal, class Allocate, class Store>
void deal_by_key(std::vector<Index>& start, int keys, int chunks, const Deal& deal, const Allocate& allocate, const Store& store)
{
    std::vector<Index> places(std::size_t(chunks) * keys);      // by chunk and key: first counts, then the next free place
    const auto next = [&](int c) { return places.data() + std::size_t(c) * keys; };
    for_each_on_team(chunks, chunks, [&](int c) { deal(c, next(c), [](const auto&...) {}); });

    start.resize(keys + 1);
    std::int64_t sum = 0;
    const auto begin_at_sum = [&](Index& place) { sum += std::exchange(place, Index(sum)); };
    for (int key = 0; key < keys; ++key) {
        start[key] = Index(sum);
        begin_at_sum(places[key]);
        for (int c = 1; c < chunks; ++c) begin_at_sum(places[std::size_t(c) * keys + key]);
    }
    if (sum > std::numeric_limits<Index>::max()) throw std::bad_alloc();
    start[keys] = Index(sum);
    allocate(start[keys]);

    for_each_on_team(chunks, chunks, [&](int c) { deal(c, next(c), store); });
}

/// deal_by_key() where produce(chunk, emit) calls emit(key, item...).
template <class Index, class Produce, class Allocate, class Store>
void group_by_key(std::vector<Index>& start, int keys, int chunks, const Produce& produce, const Allocate& allocate,
                  const Store& store)
{
    const auto deal = [&](int c, Index* next, const auto& visit) {
        produce(c, [=, &visit](int key, const auto&... item) { visit(next[key]++, item...); });
    };
    deal_by_key(start, keys, chunks, deal, allocate, store);
}

/// Groups a list: key(item) tells the key. Returns where each key begins.
template <class Item, class Key> std::vector<int> distribute(int keys, const std::vector<Item>& from, std::vector<Item>& to, Key&& key)
{
    std::vector<int> start(keys + 1);
    for (const Item& item : from) ++start[key(item) + 1];
    std::partial_sum(start.begin(), start.end(), start.begin());
    std::vector<int> next = start;
    for (const Item& item : from) to[next[key(item)]++] = item;
    return start;
}

} // namespace vx
