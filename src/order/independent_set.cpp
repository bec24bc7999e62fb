#include "order/independent_set.h"

namespace vx {

namespace {

constexpr int unseen = -1, excluded = -2;

/// Rows without a position follow those that have one.
Split completed(std::vector<int> position, int first)
{
    int next = first;
    for (int& place : position)
        if (place < 0) place = next++;
    return {std::move(position), first};
}

} // namespace

Split independent_set(const Rows& rows, std::span<const int> order)
{
    constexpr int taken = 0;
    std::vector<int> position(rows.n, unseen);
    for (int k = 0; k < rows.n; ++k) {
        const int i = order.empty() ? k : order[k];
        if (position[i] == excluded) continue;
        position[i] = taken;
        for (int e = rows.first(i); e < rows.end(i); ++e)
            if (int& other = position[rows.column(e)]; other == unseen) other = excluded;
    }
    int count = 0;
    for (int& place : position)
        if (place == taken) place = count++;
    return completed(std::move(position), count);
}

Split independent_blocks(const Rows& rows, int most)
{
    std::vector<int> position(rows.n, unseen), block;
    int taken = 0;
    for (int root = 0; root < rows.n; ++root) {
        if (position[root] != unseen) continue;
        block.clear();
        const auto take = [&](int i) {
            position[i] = taken++;
            block.push_back(i);
        };
        const auto take_neighbours = [&](int i) {
            for (int k = rows.first(i); k < rows.end(i) && int(block.size()) < most; ++k)
                if (position[rows.column(k)] == unseen) take(rows.column(k));
        };
        take(root);
        take_neighbours(root);
        for (std::size_t member = block.size(); member-- > 1;) take_neighbours(block[member]);
        for (const int i : block)
            for (int k = rows.first(i); k < rows.end(i); ++k)
                if (position[rows.column(k)] == unseen) position[rows.column(k)] = excluded;
    }
    return completed(std::move(position), taken);
}

} // namespace vx
