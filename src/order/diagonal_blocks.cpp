#include "order/diagonal_blocks.h"

#include <algorithm>

namespace vx {

// The strong components of a graph whose edges lead from each row to its columns (Tarjan, 1972), without recursion. A component is
// complete after all that its rows lead to.
std::vector<int> diagonal_blocks(const Rows& rows, std::span<const int> row_of)
{
    const int n = rows.n;
    constexpr int open = -1;
    struct Visit { int equation, next; };               // the entry to follow next
    std::vector<int> block(n, open), number(n, 0), lowest(n), waiting;
    std::vector<Visit> path;
    int numbered = 0, blocks = 0;
    const auto row = [&](int i) { return row_of.empty() ? i : row_of[i]; };
    const auto enter = [&](int i) {
        number[i] = lowest[i] = ++numbered;
        waiting.push_back(i);
        path.push_back({i, rows.first(row(i))});
    };
    const auto leave = [&](int i) {
        path.pop_back();
        if (!path.empty()) lowest[path.back().equation] = std::min(lowest[path.back().equation], lowest[i]);
        if (lowest[i] != number[i]) return;
        while (block[i] == open) {
            block[waiting.back()] = blocks;
            waiting.pop_back();
        }
        ++blocks;
    };
    for (int root = 0; root < n; ++root) {
        if (number[root] == 0) enter(root);
        while (!path.empty()) {
            auto& [i, next] = path.back();
            if (next == rows.end(row(i))) {
                leave(i);
                continue;
            }
            const int j = rows.column(next++);
            if (number[j] == 0) enter(j);
            else if (block[j] == open) lowest[i] = std::min(lowest[i], number[j]);
        }
    }
    return block;
}

} // namespace vx
