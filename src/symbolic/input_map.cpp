#include <algorithm>
#include <span>

#include "sparse/group.h"
#include "symbolic/structure.h"

namespace vx {

namespace {

/// Deals out the entries in rows first .. end-1 of a triangle to the columns of L. next: by column the next free place. Calls
/// visit(place, entry, row of the factor).
template <class Visit> void deal_triangle(const Rows rows, const int* position, int first, int end, int* next, const Visit& visit)
{
    for (int i = first; i < end; ++i) {
        const int own = position[i];
        int next_own = next[own];                       // counted apart: each sum in memory would wait for the last one
        for (int p = rows.first(i), stop = rows.end(i); p < stop; ++p) {
            const int other = position[rows.column(p)];
            const bool is_own = other >= own;
            const int place = is_own ? next_own : next[other];
            next_own += is_own;
            next[other] += !is_own;
            visit(place, p, is_own ? other > own ? ~other : other : own);
        }
        next[own] = next_own;
    }
}

InputMap group_triangle(const Analysis& a, const Rows& rows)
{
    const int chunks = chunks_for(a.plan.threads, rows.entries());
    const std::vector<int> cuts = even_cuts<int>({rows.start, std::size_t(a.n) + 1}, chunks);
    InputMap map;
    int *entry = nullptr, *place = nullptr;
    deal_by_key(
        map.lower.first, a.n, chunks,
        [&](int chunk, int* next, const auto& visit) { deal_triangle(rows, a.position.data(), cuts[chunk], cuts[chunk + 1], next, visit); },
        [&](int count) {
            map.memory = Buffer<int>(2 * std::size_t(count));
            map.lower.entry = Buffer<int>(entry = map.memory.data(), count);
            map.lower.place = Buffer<int>(place = entry + count, count);
        },
        [&](int item, int number, int row) {
            entry[item] = number;
            place[item] = row;
        });
    map.upper.first.resize(a.n + 1);
    return map;
}

/// Separates the entries of a general matrix, row by row of the factor: so those of U come in their order, and only those of L have to be
/// sorted by column.
class Separator {
public:
    Separator(const Analysis& a, const Rows& rows) : a_(a), rows_(rows), count_(rows.entries()), lower_(count_) {}

    InputMap run();

private:
    struct Item { int entry, row, column; };
    struct Chunk { int first, end, start, upper, lower; };      // rows; where their entries begin and where those of U and L end

    std::vector<Chunk> cut(int chunks) const;
    void separate(Chunk& chunk, InputMap& map);
    int row_at(int k) const { return a_.row_of(a_.perm[k]); }

    const Analysis& a_;
    const Rows& rows_;
    const int count_;
    Buffer<Item> lower_;                                        // of L
};

std::vector<Separator::Chunk> Separator::cut(int chunks) const
{
    std::vector<Chunk> result;
    for (int c = 0, k = 0, entries = 0; c < chunks; ++c) {
        const int first = k, start = entries, most = int(std::int64_t(count_) * (c + 1) / chunks);
        if (c + 1 == chunks) k = a_.n;
        for (; k < a_.n && entries < most; ++k) entries += rows_.end(row_at(k)) - rows_.first(row_at(k));
        result.push_back({first, k, start, start, start});
    }
    return result;
}

void Separator::separate(Chunk& chunk, InputMap& map)
{
    // Copies: the compiler would read members again after each store.
    const Rows rows = rows_;
    const int *const perm = a_.perm.data(), *const position = a_.position.data(), *const matched = a_.matched_row.empty() ? nullptr : a_.matched_row.data();
    const int *const first_column = a_.first_column.data(), *const supernode_of = a_.supernode_of.data();
    int *const upper_first = map.upper.first.data(), *const upper_entry = map.memory.data(), *const upper_column = upper_entry + count_;
    Item* lower = lower_.data() + chunk.start;
    int upper = chunk.start;
    for (int k = chunk.first; k < chunk.end; ++k) {
        const int row = matched ? matched[perm[k]] : perm[k], begin = first_column[supernode_of[k] + 1];
        upper_first[k] = upper;
        // Every entry is written to both, the next one over it where it doesn't belong: branches would be guessed wrongly half the time.
        for (int p = rows.first(row), end = rows.end(row); p < end; ++p) {
            const int column = position[rows.column(p)];
            upper_entry[upper] = p;
            upper_column[upper] = column;
            *lower = {p, k, column};
            upper += column >= begin;
            lower += column < begin;
        }
    }
    chunk.upper = upper;
    chunk.lower = int(lower - lower_.data());
}

InputMap Separator::run()
{
    InputMap map;
    map.memory = Buffer<int>(2 * std::size_t(count_));
    map.upper.first.resize(a_.n + 1);
    std::vector<Chunk> chunk = cut(chunks_for(a_.plan.threads, count_));
    const int chunks = int(chunk.size());
    for_each_on_team(chunks, chunks, [&](int c) { separate(chunk[c], map); });

    int *const entry = map.memory.data(), *const place = entry + count_;
    int upper = chunk[0].upper;
    for (int c = 1; c < chunks; ++c) {                          // the first one's are where they belong
        const auto [first, end, start, stop, lower] = chunk[c];
        for (int* const part : {entry, place}) std::copy(part + start, part + stop, part + upper);
        for (int k = first; k < end; ++k) map.upper.first[k] -= start - upper;
        upper += stop - start;
    }
    map.upper.first[a_.n] = upper;
    map.upper.entry = Buffer<int>(entry, upper);
    map.upper.place = Buffer<int>(place, upper);
    map.lower.entry = Buffer<int>(entry + upper, count_ - upper);
    map.lower.place = Buffer<int>(place + upper, count_ - upper);
    group_by_key(
        map.lower.first, a_.n, chunks,
        [&](int c, const auto& emit) {
            for (int k = chunk[c].start; k < chunk[c].lower; ++k) emit(lower_[k].column, lower_[k].entry, lower_[k].row);
        },
        [](int) {},
        [to = map.lower.entry.data(), row_in = map.lower.place.data()](int item, int number, int row) {
            to[item] = number;
            row_in[item] = row;
        });
    return map;
}

/// Takes what lies between parts out of U; it comes behind that. beyond: see separate_blocks().
void separate_parts(InputMap& map, const std::vector<int>& beyond)
{
    InputMap::Part &upper = map.upper, &between = map.between;
    int *const entry = upper.entry.data(), *const column = upper.place.data();
    Buffer<int> other_entry(upper.entry.size()), other_column(upper.entry.size());
    between.first.resize(beyond.size() + 1);
    int kept = 0, taken = 0;
    for (std::size_t k = 0, item = 0; k < beyond.size(); ++k) {
        const std::size_t end = upper.first[k + 1];
        upper.first[k] = kept;
        between.first[k] = taken;
        for (; item < end; ++item) {                            // as in Separator
            entry[kept] = other_entry[taken] = entry[item];
            column[kept] = other_column[taken] = column[item];
            const bool lies_between = column[item] >= beyond[k];
            kept += !lies_between;
            taken += lies_between;
        }
    }
    upper.first.back() = kept;
    between.first.back() = taken;
    std::copy_n(other_entry.data(), taken, entry + kept);
    std::copy_n(other_column.data(), taken, column + kept);
    upper.entry = Buffer<int>(entry, kept);
    upper.place = Buffer<int>(column, kept);
    between.entry = Buffer<int>(entry + kept, taken);
    between.place = Buffer<int>(column + kept, taken);
}

/// Turns rows and columns of the factor into their places among the rows of the supernode, for the supernodes first .. end-1.
void find_places(const Analysis& a, std::span<InputMap::Part* const> parts, int first, int end)
{
    std::vector<int> place(a.n);
    InputMap::Part& lower = *parts[0];
    for (int s = first; s < end; ++s) {
        if (const int next = a.after_singles(s, end); next > s) {               // U has their places already
            std::fill(lower.place.data() + lower.first[a.first(s)], lower.place.data() + lower.first[a.first(next)], 0);
            if ((s = next) == end) break;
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
    if (is_symmetric(a.plan.type)) return group_triangle(a, rows);
    InputMap map = Separator(a, rows).run();
    if (!beyond.empty()) separate_parts(map, beyond);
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
