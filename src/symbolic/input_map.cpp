#include <algorithm>
#include <span>

#include "base/vectorized.h"
#include "sparse/group.h"
#include "symbolic/structure.h"

namespace vx {

namespace {

/// One of two numbers. Compilers make a branch of ?: here. That takes up to 5 % less time in analyses of large triangles, but as much more in
/// those of circuits.
template <bool triangle> INLINE int chosen(bool first, int a, int b)
{
    if (triangle) return first ? a : b;
    return b ^ ((a ^ b) & -int(first));
}

/// Deals out the entries of the caller's matrix to lists: columns of L, then rows of U, then rows of what lies between parts.
class Dealer {
public:
    Dealer(const Analysis& a, const Rows& rows, const std::vector<int>& beyond)
        : a_(a), rows_(rows), beyond_(beyond), factor_row_(a.n)
    {
        for (int k = 0; k < a.n; ++k) factor_row_[a.row_of(a.perm[k])] = k;
    }

    /// Calls visit(place, entry, other) for those in the rows first .. end-1. next: by list the next free place; other: the row
    /// or column in the factor that the list doesn't tell.
    template <class Visit> void deal(int first, int end, int* next, const Visit& visit) const
    {
        if (is_symmetric(a_.plan.type)) deal<true, false>(first, end, next, visit);
        else if (beyond_.empty()) deal<false, false>(first, end, next, visit);
        else deal<false, true>(first, end, next, visit);
    }

private:
    /// Some lists get entries of one row alone, which are counted apart: each sum in memory would wait for the last one. Both
    /// results of each comparison are equally likely here: selections cost far less than branches.
    template <bool triangle, bool parts, class Visit> void deal(int first, int end, int* next, const Visit& visit) const
    {
        // Copies: the compiler would read members again after each store.
        const Rows rows = rows_;
        const int n = a_.n, *const position = a_.position.data(), *const factor_row = factor_row_.data(), *const beyond = beyond_.data();
        const int *const first_column = a_.first_column.data(), *const supernode_of = a_.supernode_of.data();
        for (int i = first; i < end; ++i) {
            const int row = factor_row[i], own = triangle ? row : n + row;
            const int own_begin = triangle ? row : first_column[supernode_of[row] + 1], own_end = parts ? beyond[row] : n;
            int next_own = next[own];
            for (int p = rows.first(i), stop = rows.end(i); p < stop; ++p) {
                const int column = position[rows.column(p)], list = parts && column >= own_end ? 2 * n + row : column;
                const bool is_own = column >= own_begin && (!parts || column < own_end);
                const int place = chosen<triangle>(is_own, next_own, next[list]);
                next_own += is_own;
                next[list] += !is_own;
                visit(place, p, chosen<triangle>(column < own_begin, row, triangle && column > row ? ~column : column));
            }
            next[own] = next_own;
        }
    }

    const Analysis& a_;
    const Rows& rows_;
    const std::vector<int>& beyond_;    // by factor row: see separate_blocks()
    std::vector<int> factor_row_;       // by the caller's row
};

/// Turns rows and columns of the factor into their places among the rows of the supernode, for the supernodes first .. end-1.
void find_places(const Analysis& a, std::span<InputMap::Part* const> parts, int first, int end)
{
    std::vector<int> place(a.n);
    const int *const first_column = a.first_column.data(), *const first_lower = parts[0]->first.data();
    int* const lower = parts[0]->place.data();
    for (int s = first; s < end; ++s) {
        if (a.lower_height(s) == 1 && a.source_start[s] == a.source_start[s + 1]) {     // a block of a single equation: U has its places already
            const int item = first_lower[first_column[s]];
            if (item < first_lower[first_column[s] + 1]) lower[item] = 0;
            continue;
        }
        const auto rows = a.rows(s);
        for (int k = 0; k < int(rows.size()); ++k) place[rows[k]] = k;
        for (InputMap::Part* const part : parts)
            for (int item = part->first[a.first(s)], last = part->first[a.first_column[s + 1]]; item < last; ++item) {
                const int mirrored = part->place[item] >> 31;
                part->place[item] = place[part->place[item] ^ mirrored] ^ mirrored;
            }
    }
}

} // namespace

InputMap group_input(const Analysis& a, const Rows& rows, const std::vector<int>& beyond)
{
    const bool triangle = is_symmetric(a.plan.type);
    const int chunks = chunks_for(a.plan.threads, rows.entries());
    const std::vector<int> row_cuts = even_cuts<int>({rows.start, std::size_t(a.n) + 1}, chunks);
    const Dealer dealer(a, rows, beyond);

    InputMap map;
    const int used = triangle ? 1 : a.has_parts() ? 3 : 2;
    int *entry = nullptr, *place = nullptr;
    std::vector<int> start;
    deal_by_key(
        start, used * a.n, chunks,
        [&](int chunk, int* next, const auto& visit) { dealer.deal(row_cuts[chunk], row_cuts[chunk + 1], next, visit); },
        [&](int count) {
            map.memory = Buffer<int>(2 * std::size_t(count));
            entry = map.memory.data();
            place = entry + count;
        },
        [&](int item, int number, int other) {
            entry[item] = number;
            place[item] = other;
        });
    InputMap::Part* const parts[] = {&map.lower, &map.upper, &map.between};
    map.upper.first.resize(a.n + 1);
    for (int u = 0; u < used; ++u) {
        const auto first = start.begin() + std::ptrdiff_t(u) * a.n;
        const int before = *first, count = first[a.n] - before;
        parts[u]->first.resize(a.n + 1);
        std::transform(first, first + a.n + 1, parts[u]->first.begin(), [=](int item) { return item - before; });
        parts[u]->entry = Buffer<int>(entry + before, count);
        parts[u]->place = Buffer<int>(place + before, count);
    }
    return map;
}

void find_places(const Analysis& a, InputMap& map)
{
    const int chunks = chunks_for(a.plan.threads, map.memory.size() / 2);
    const std::vector<int> cuts = even_cuts<std::int64_t>(a.row_start, chunks);
    InputMap::Part* const parts[] = {&map.lower, &map.upper};
    FirstFailure failure;
    for_each_on_team(chunks, chunks, [&](int c) {
        failure.run(c, [&] { find_places(a, {parts, std::size_t(is_symmetric(a.plan.type) ? 1 : 2)}, cuts[c], cuts[c + 1]); });
    });
    failure.rethrow();
}

} // namespace vx
