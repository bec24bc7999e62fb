#include <algorithm>

#include "sparse/group.h"
#include "symbolic/structure.h"

namespace vx {

namespace {

/// Tells for each entry of the caller's matrix which column of L or row of U owns it in the factor, and the row or column there.
class Targets {
public:
    Targets(const Analysis& a, const Rows& rows) : a_(a), rows_(rows), factor_row_(a.n)
    {
        for (int k = 0; k < a.n; ++k) factor_row_[a.row_of(a.perm[k])] = k;
    }

    // Both results of each comparison are equally likely here: selections cost far less than branches.
    template <class Emit> void in_triangle(int first, int end, const Emit& emit) const
    {
        for_each(first, end, [&](int row) {
            return [&, row](int entry, int column) { emit(std::min(row, column), entry, std::max(row, column) ^ -int(row < column)); };
        });
    }

    /// The rows of U count from n. They begin behind the diagonal block. What stands beyond them, between parts, counts from 2n.
    template <class Emit> void in_full(int first, int end, const Emit& emit) const
    {
        for_each(first, end, [&, has_parts = a_.has_parts()](int row) {
            const int n = a_.n, s = a_.supernode_of[row];
            const int block_end = a_.first_column[s + 1], last_column = has_parts ? a_.rows(s).back() : n;
            return [=, &emit](int entry, int column) {
                const int upper = -int(column >= block_end), beyond = -int(column > last_column);
                const int both = row ^ column;                          // one of them, and the other
                emit((column ^ (both & upper)) + (n & upper) + (n & beyond), entry, row ^ (both & upper));
            };
        });
    }

private:
    /// visit_row(row) returns what is called for each entry there.
    template <class VisitRow> void for_each(int first, int end, const VisitRow& visit_row) const
    {
        const Rows rows = rows_;
        const int* const position = a_.position.data();
        for (int i = first; i < end; ++i) {
            const auto visit = visit_row(factor_row_[i]);
            for (int p = rows.first(i), last = rows.end(i); p < last; ++p) visit(p, position[rows.column(p)]);
        }
    }

    const Analysis& a_;
    const Rows& rows_;
    std::vector<int> factor_row_;       // by the caller's row
};

/// Turns rows and columns of the factor into their places among the rows of the supernode, for the supernodes first .. end-1.
void find_places(const Analysis& a, InputMap::Part& part, int first, int end)
{
    std::vector<int> place(a.n);
    for (int s = first; s < end; ++s) {
        const int begin = part.first[a.first(s)], last = part.first[a.first_column[s + 1]];
        if (begin == last) continue;
        const auto rows = a.rows(s);
        for (int k = 0; k < int(rows.size()); ++k) place[rows[k]] = k;
        for (int item = begin; item < last; ++item) {
            const int mirrored = part.place[item] >> 31;
            part.place[item] = place[part.place[item] ^ mirrored] ^ mirrored;
        }
    }
}

} // namespace

InputMap group_input(const Analysis& a, const Rows& rows)
{
    const bool triangle = is_symmetric(a.plan.type);
    const int chunks = chunks_for(a.plan.threads, rows.entries());
    const std::vector<int> row_cuts = even_cuts<int>({rows.start, std::size_t(a.n) + 1}, chunks);
    const Targets targets(a, rows);

    InputMap map;
    const int used = triangle ? 1 : a.has_parts() ? 3 : 2;
    int *entry = nullptr, *place = nullptr;
    std::vector<int> start;
    group_by_key(
        start, used * a.n, chunks,
        [&](int chunk, const auto& emit) {
            if (triangle) targets.in_triangle(row_cuts[chunk], row_cuts[chunk + 1], emit);
            else targets.in_full(row_cuts[chunk], row_cuts[chunk + 1], emit);
        },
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
    FirstFailure failure;
    for_each_on_team(chunks, chunks, [&](int c) {
        failure.run(c, [&] { for (InputMap::Part* part : {&map.lower, &map.upper}) find_places(a, *part, cuts[c], cuts[c + 1]); });
    });
    failure.rethrow();
}

} // namespace vx
