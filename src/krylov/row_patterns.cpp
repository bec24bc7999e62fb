#include "krylov/row_patterns.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "krylov/long_rows.h"

namespace vx {

namespace {

double size_of(double value) { return std::abs(value) > 0 ? std::abs(value) : 0; }          // 0 for what is no number

} // namespace

std::span<const int> usable_columns(const Rows& pattern, int row, int shift)
{
    const int *const begin = pattern.index + pattern.first(row), *const end = pattern.index + pattern.end(row);
    return begin == end ? std::span<const int>() : std::span(begin, std::lower_bound(begin, end - 1, row - shift));
}

PowerPatterns::PowerPatterns(const Entries<double>& A, const Rules& rules, const PivotKinds& pivots)
    : A_(A), rules_(rules), pivots_(pivots), value_(A.columns), next_(A.columns), is_reached_(A.columns), is_member_(A.columns),
      weight_(A.columns), longest_(longest_plain_row(A.rows)), room_(9 * std::max(limit(1, 0), limit(A.columns, 0)) + 450)
{
}

/// How many columns the row may have.
std::size_t PowerPatterns::limit(int row, int first) const
{
    const double wanted = rules_.scale * std::pow(row - first, rules_.exponent);
    return wanted >= row ? row : wanted > 0 ? std::size_t(wanted) : 0;
}

std::span<const int> PowerPatterns::find(int row, int first)
{
    columns_.clear();
    if (rules_.power == 0) {
        columns_.resize(row - first);
        std::iota(columns_.begin(), columns_.end(), first);
        return columns_;
    }
    const std::size_t most = limit(row, first);
    if (rules_.power == 1) {
        for (int k = A_.rows.first(row); k < A_.rows.end(row) && A_.rows.index[k] < row; ++k) {
            columns_.push_back(A_.rows.index[k]);
            value_[columns_.back()] = A_.values[k];
        }
    } else if (first > 0 || !expand_by_largest(row, most)) {
        expand(row, first, most);
        complete_pairs();
    }
    if (columns_.size() > most) keep_largest(most);
    return columns_;
}

/// Level by level, from the columns of the row to those of their rows.
void PowerPatterns::expand(int row, int first, std::size_t most)
{
    for (int k = A_.rows.first(row); k < A_.rows.end(row); ++k)
        if (A_.rows.index[k] >= first) spread(A_.rows.index[k], A_.values[k], first);
    end_level();
    std::size_t before = 0;                 // further levels lead nowhere when one brought nothing new
    for (int level = 3; level <= rules_.power && count_before(row) <= most && columns_.size() > before; ++level) {
        before = columns_.size();
        for (const int column : columns_) spread(column, value_[column], first);
        end_level();
    }
    keep_columns_before(row);
}

/// How many of the columns that are reached get into the row. Those behind the diagonal may lead to further ones, but don't get into the row.
std::size_t PowerPatterns::count_before(int row) const
{
    return std::size_t(std::ranges::count_if(columns_, [=](int column) { return column < row; }));
}

void PowerPatterns::keep_columns_before(int row)
{
    for (const int column : columns_) is_member_[column] = 0;
    std::erase_if(columns_, [=](int column) { return column >= row; });
    std::sort(columns_.begin(), columns_.end());
}

/// expand() with few entries of long neighbours, which each lead nearly everywhere: only the largest values are wanted. False: they
/// could not be found in this way, and there are no columns yet.
bool PowerPatterns::expand_by_largest(int row, std::size_t most)
{
    const std::span neighbours(A_.rows.index + A_.rows.first(row), A_.rows.index + A_.rows.end(row));
    if (is_long(row) || std::ranges::none_of(neighbours, [&](int column) { return is_long(column); })) return false;
    for (std::size_t depth = most + 50;; depth *= 3) {
        const double others = find_candidates(row, depth);
        const bool is_last_level = expand_to_candidates(row, others) > most || rules_.power == 2;
        const auto found = std::ranges::count_if(columns_, [&](int column) { return std::abs(value_[column]) >= others; });
        if (is_last_level && (others == 0 || std::size_t(found) >= most)) return true;
        columns_.clear();
        if (!is_last_level || depth >= room_ || 4 * depth >= std::size_t(row)) return false;
    }
}

/// Keeps the columns whose values may be as large as `least`. Returns how many are reached before the diagonal.
std::size_t PowerPatterns::expand_to_candidates(int row, double least)
{
    const int first = A_.rows.first(row), end = A_.rows.end(row);
    const std::span neighbours(A_.rows.index + first, A_.rows.index + end);
    for (int k = first; k < end; ++k) weight_[A_.rows.index[k]] = A_.values[k];
    for (const int to : candidates_) {                  // whose rows are the columns, too
        if (is_long(to)) {
            for_common_columns(A_.rows, to, neighbours, [&](int entry, int i) { reach(to, A_.values[first + i] * A_.values[entry]); });
            continue;
        }
        for (int k = A_.rows.first(to); k < A_.rows.end(to); ++k)
            if (const double weight = weight_[A_.rows.index[k]]; weight != 0) reach(to, weight * A_.values[k]);
    }
    for (const int column : neighbours) weight_[column] = 0;
    end_level();
    const std::size_t reached = count_before(row);
    std::erase_if(columns_, [&](int column) {           // the first row of a pair decides about both
        const bool is_small = std::abs(value_[column]) < least && pivots_.partner[column] <= 0;
        if (is_small) is_member_[column] = 0;
        return is_small;
    });
    keep_columns_before(row);
    complete_pairs();
    return reached;
}

/// Lists the columns that may belong to the largest values: those of short rows, and of so many entries of each long one. Returns a bound
/// for the values of the others.
double PowerPatterns::find_candidates(int row, std::size_t depth)
{
    candidates_.clear();
    double others = 0;
    const auto add = [&](int given) {                   // and the other row of its pair
        for (const int column : {given, given + pivots_.partner[given]}) {
            if (is_member_[column]) continue;
            is_member_[column] = 1;
            candidates_.push_back(column);
        }
    };
    for (int k = A_.rows.first(row); k < A_.rows.end(row); ++k) {
        const int from = A_.rows.index[k];
        if (!is_long(from)) {
            for (int i = A_.rows.first(from); i < A_.rows.end(from); ++i) add(A_.rows.index[i]);
            continue;
        }
        const LargestEntries& largest = largest_of(from, row);
        const std::size_t taken = std::min(largest.entry.size(), depth);
        for (std::size_t i = 0; i < taken; ++i) add(A_.rows.index[largest.entry[i]]);
        const double next = taken < largest.entry.size() ? std::abs(A_.values[largest.entry[taken]]) : largest.others;
        others += std::abs(A_.values[k]) * next;
    }
    for (const int column : candidates_) is_member_[column] = 0;
    return others;
}

/// The largest entries in columns before `end`, which grows from call to call.
const PowerPatterns::LargestEntries& PowerPatterns::largest_of(int row, int end)
{
    LargestEntries& largest = largest_.try_emplace(row, LargestEntries{{}, 0, A_.rows.first(row)}).first->second;
    std::vector<int>& entries = largest.entry;
    const auto size = [&](int entry) { return size_of(A_.values[entry]); };
    for (int& k = largest.seen; k < A_.rows.end(row) && A_.rows.index[k] < end; ++k) {
        if (pivots_.forced[A_.rows.index[k]]) continue;
        if (entries.size() == room_) {
            const int smaller = size(k) > size(entries.back()) ? entries.back() : k;
            largest.others = std::max(largest.others, size(smaller));
            if (smaller == k) continue;
            entries.pop_back();
        }
        entries.insert(std::upper_bound(entries.begin(), entries.end(), k, [&](int a, int b) { return size(a) > size(b); }), k);
    }
    return largest;
}

void PowerPatterns::spread(int from, double weight, int first)
{
    for (int k = A_.rows.first(from), end = A_.rows.end(from); k < end; ++k) {
        const int to = A_.rows.index[k];
        const double product = weight * A_.values[k];
        if (to >= first) reach(to, product);
    }
}

void PowerPatterns::reach(int to, double product)
{
    if (!(std::abs(product) > rules_.drop)) return;
    if (!is_reached_[to]) {
        is_reached_[to] = 1;
        reached_.push_back(to);
        next_[to] = 0;
    }
    next_[to] += product;
}

void PowerPatterns::end_level()
{
    for (const int column : reached_) {
        value_[column] = next_[column];
        is_reached_[column] = 0;
        if (is_member_[column]) continue;
        is_member_[column] = 1;
        columns_.push_back(column);
    }
    reached_.clear();
}

/// Who has one row of a pair gets the other one as well, unless the pair was forced.
void PowerPatterns::complete_pairs()
{
    completed_.clear();
    const auto add = [&](int column) {
        if (completed_.empty() || completed_.back() < column) completed_.push_back(column);
    };
    for (const int column : columns_) {
        if (pivots_.forced[column]) continue;
        const int partner = column + pivots_.partner[column];
        value_[partner] = value_[column];
        add(std::min(column, partner));
        add(std::max(column, partner));
    }
    columns_.swap(completed_);
}

void PowerPatterns::keep_largest(std::size_t most)
{
    const auto size = [&](int column) { return size_of(value_[column]); };
    std::nth_element(columns_.begin(), columns_.begin() + std::ptrdiff_t(most), columns_.end(),
                     [&](int a, int b) { return size(a) != size(b) ? size(a) > size(b) : a < b; });
    columns_.resize(most);
    std::sort(columns_.begin(), columns_.end());
}

} // namespace vx
