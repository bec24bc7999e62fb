#include "krylov/row_patterns.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace vx {

std::span<const int> usable_columns(const Rows& pattern, int row, int shift)
{
    const int *const begin = pattern.index + pattern.first(row), *const end = pattern.index + pattern.end(row);
    return begin == end ? std::span<const int>() : std::span(begin, std::lower_bound(begin, end - 1, row - shift));
}

PowerPatterns::PowerPatterns(const Entries<double>& A, const Rules& rules, const PivotKinds& pivots)
    : A_(A), rules_(rules), pivots_(pivots), value_(A.columns), next_(A.columns), is_reached_(A.columns), is_member_(A.columns)
{
}

std::span<const int> PowerPatterns::find(int row, int first)
{
    columns_.clear();
    if (rules_.power == 0) {
        columns_.resize(row - first);
        std::iota(columns_.begin(), columns_.end(), first);
        return columns_;
    }
    const double wanted = rules_.scale * std::pow(row - first, rules_.exponent);
    const std::size_t most = wanted >= row ? row : wanted > 0 ? std::size_t(wanted) : 0;
    if (rules_.power == 1) {
        for (int k = A_.rows.first(row); k < A_.rows.end(row) && A_.rows.index[k] < row; ++k) {
            columns_.push_back(A_.rows.index[k]);
            value_[columns_.back()] = A_.values[k];
        }
    } else {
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
    for (int level = 3; level <= rules_.power && columns_.size() <= most && columns_.size() > before; ++level) {
        before = columns_.size();
        for (const int column : columns_) spread(column, value_[column], first);
        end_level();
    }
    for (const int column : columns_) is_member_[column] = 0;
    std::erase_if(columns_, [=](int column) { return column >= row; });
    std::sort(columns_.begin(), columns_.end());
}

void PowerPatterns::spread(int from, double weight, int first)
{
    for (int k = A_.rows.first(from), end = A_.rows.end(from); k < end; ++k) {
        const int to = A_.rows.index[k];
        const double product = weight * A_.values[k];
        if (to < first || !(std::abs(product) > rules_.drop)) continue;
        if (!is_reached_[to]) {
            is_reached_[to] = 1;
            reached_.push_back(to);
            next_[to] = 0;
        }
        next_[to] += product;
    }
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
    const auto size = [&](int column) { return std::fmax(std::abs(value_[column]), 0); };       // 0 for what is no number
    std::nth_element(columns_.begin(), columns_.begin() + std::ptrdiff_t(most), columns_.end(),
                     [&](int a, int b) { return size(a) != size(b) ? size(a) > size(b) : a < b; });
    columns_.resize(most);
    std::sort(columns_.begin(), columns_.end());
}

} // namespace vx
