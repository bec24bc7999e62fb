#include "order/matching.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <limits>
#include <span>
#include <utility>

#include "sparse/group.h"
#include "sparse/heap.h"

namespace vx {

namespace {

constexpr double largest = std::numeric_limits<double>::max();

/// Rows and columns have prices. An entry costs what the prices of its row and column exceed its weight by: never less than 0, and
/// nothing for matched entries.
class Assignment {
public:
    Assignment(const Weights& weights, Matching& matching)
        : w_(weights), row_of_(matching.row_of), row_price_(matching.row_log), column_price_(matching.column_log)
    {
    }

    void run()
    {
        constexpr std::int64_t everything = std::numeric_limits<std::int64_t>::max();
        const std::int64_t entries = w_.start.back();
        take_heaviest();
        move_one();
        if (search(2 * entries + 10000)) return;        // most matrices need less than one look at each entry
        bid(4 * entries);
        search(everything);
    }

private:
    void assign(int row, int column)
    {
        row_of_[column] = row;
        has_column_[row] = true;
    }

    bool is_free(int column) const { return row_of_[column] < 0; }
    Heap nearest_columns() { return {heap_.data(), nearness_.data(), place_.data(), heap_size_}; }
    bool is_heaviest(int row, std::int64_t entry) const { return row_price_[row] - w_.weight[entry] == 0; }

    void take_heaviest();
    void move_one();
    bool search(std::int64_t effort);
    void bid(std::int64_t effort);
    int bid(int row);
    bool find_path(int root);
    void scan(int row);
    void settle(int column);
    void settle_nearest();
    bool can_end(int root);

    const Weights& w_;
    std::vector<int>& row_of_;
    std::vector<double>& row_price_;
    std::vector<double>& column_price_;
    std::vector<bool> has_column_ = std::vector<bool>(w_.rows());

    // One search: columns by their distance from the root
    static constexpr int unseen = -1, settled = -2;         // else the place in the heap
    std::vector<unsigned> heap_;
    std::vector<double> nearness_;                          // by column: minus its distance
    std::vector<int> place_;
    unsigned heap_size_ = 0;
    std::vector<int> from_row_;                             // by column: where its path comes from
    std::vector<int> from_column_;                          // by row
    std::vector<int> reached_rows_, settled_columns_;
    double distance_ = 0, shortest_ = largest;              // reached so far; to the nearest free column
    int end_ = -1;                                          // a free column on a shortest path
    double highest_price_ = 0;                              // that anybody bids
    std::int64_t effort_ = 0;                               // looks at entries that are left
    std::vector<bool> hopeless_;                            // rows without a path to any free column
};

/// Rows begin with the price of their heaviest entry and take its column if it is free. Of several the one on the diagonal counts, which
/// leaves a symmetric pattern symmetric, else the last one.
void Assignment::take_heaviest()
{
    for (int i = 0; i < w_.rows(); ++i) {
        row_price_[i] = -largest;
        std::int64_t heaviest = -1;
        for (std::int64_t k = w_.start[i]; k < w_.start[i + 1]; ++k)
            if (w_.weight[k] > row_price_[i] || (w_.weight[k] == row_price_[i] && w_.column[heaviest] != i))
                row_price_[i] = w_.weight[heaviest = k];
        if (heaviest >= 0 && is_free(w_.column[heaviest])) assign(i, w_.column[heaviest]);
    }
}

/// Finds columns for further rows where it costs nothing and at most one other row has to move.
void Assignment::move_one()
{
    std::vector<std::int64_t> next(w_.start.begin(), w_.start.end() - 1);      // free columns never come back
    const auto free_column = [&](int row) {
        for (std::int64_t& k = next[row]; k < w_.start[row + 1]; ++k)
            if (is_free(w_.column[k]) && is_heaviest(row, k)) return w_.column[k];
        return -1;
    };
    for (int i = 0; i < w_.rows(); ++i)
        for (std::int64_t k = w_.start[i]; k < w_.start[i + 1] && !has_column_[i]; ++k) {
            if (!is_heaviest(i, k)) continue;
            const int column = w_.column[k];
            if (!is_free(column)) {
                const int other = free_column(row_of_[column]);
                if (other < 0) continue;
                assign(row_of_[column], other);
            }
            assign(i, column);
        }
}

/// Finds the remaining columns one by one, in order of the rows. Returns false when this takes more than so many looks at entries.
bool Assignment::search(std::int64_t effort)
{
    heap_.resize(w_.columns);
    nearness_.resize(w_.columns);
    place_.assign(w_.columns, unseen);
    from_row_.resize(w_.columns);
    from_column_.resize(w_.rows());
    hopeless_.assign(w_.rows(), false);
    effort_ = effort;
    bool singular = false;
    for (int i = 0; i < w_.rows() && effort_ > 0; ++i) {
        if (has_column_[i] || ((!singular || can_end(i)) && find_path(i))) continue;
        singular = true;
        for (const int row : reached_rows_) hopeless_[row] = true;
    }
    return effort_ > 0;
}

/// An auction for the rows without a column, which settles most of them at once where searches go far. The last ones could go on
/// outbidding each other for long.
void Assignment::bid(std::int64_t effort)
{
    const auto [least, most] = std::minmax_element(w_.weight.data(), w_.weight.data() + w_.start.back());
    highest_price_ = *most - *least;
    std::vector<int> waiting, outbid;
    for (int i = 0; i < w_.rows(); ++i)
        if (!has_column_[i]) waiting.push_back(i);
    for (effort_ = effort; !waiting.empty() && effort_ > 0; waiting.swap(outbid)) {
        outbid.clear();
        for (const int row : waiting)
            if (const int loser = bid(row); loser >= 0) outbid.push_back(loser);
    }
}

/// The row takes the column it gains most with and raises its price until the second best is as good. Returns the row that had it
/// or -1. Without a choice, or when it becomes too expensive, the row takes nothing.
int Assignment::bid(int row)
{
    effort_ -= w_.start[row + 1] - w_.start[row];
    int best = -1, second = -1;
    double most = -largest, less = -largest;
    for (std::int64_t k = w_.start[row]; k < w_.start[row + 1]; ++k) {
        const double gain = w_.weight[k] - column_price_[w_.column[k]];
        if (gain > most) {
            second = std::exchange(best, w_.column[k]);
            less = std::exchange(most, gain);
        } else if (gain > less) {
            second = w_.column[k];
            less = gain;
        }
    }
    if (best < 0) return -1;
    row_price_[row] = most;
    if (!is_free(best)) {
        const double raise = most - less;
        if (second < 0 || column_price_[best] + raise > highest_price_) return -1;
        if (raise == 0) best = second;
        column_price_[best] += raise;
        row_price_[row] = less;
    }
    const int loser = row_of_[best];
    if (loser >= 0) has_column_[loser] = false;
    assign(row, best);
    return loser;
}

/// Finds the cheapest way to give the root a column and to move other rows for it, and raises the prices so that it costs nothing.
bool Assignment::find_path(int root)
{
    reached_rows_.assign(1, root);
    settled_columns_.clear();
    distance_ = 0;
    shortest_ = largest;
    end_ = -1;
    std::size_t scanned = 0;
    while (end_ < 0 && scanned < reached_rows_.size()) {
        scan(reached_rows_[scanned++]);
        if (end_ < 0 && scanned == reached_rows_.size()) settle_nearest();
    }

    if (distance_ != 0) {
        for (std::size_t k = 0; k < scanned; ++k) row_price_[reached_rows_[k]] -= distance_;
        for (const int column : settled_columns_) column_price_[column] += distance_;
    }
    for (const int column : settled_columns_) place_[column] = unseen;
    for (; heap_size_ > 0; --heap_size_) place_[heap_[heap_size_ - 1]] = unseen;
    if (end_ < 0) return false;

    for (int column = end_, row = -1; row != root; column = from_column_[row]) {
        row = from_row_[column];
        assign(row, column);
    }
    return true;
}

void Assignment::scan(int row)
{
    Heap heap = nearest_columns();
    effort_ -= w_.start[row + 1] - w_.start[row];
    for (std::int64_t k = w_.start[row]; k < w_.start[row + 1]; ++k) {
        const int column = w_.column[k];
        if (place_[column] == settled) continue;
        const double step = row_price_[row] + column_price_[column] - w_.weight[k], distance = distance_ + step;
        if (distance > shortest_) continue;
        if (is_free(column)) shortest_ = distance;
        if (place_[column] != unseen && distance >= -nearness_[column]) continue;
        from_row_[column] = row;
        if (step <= distance_ * std::numeric_limits<double>::epsilon()) {
            if (is_free(column)) {
                end_ = column;
                break;
            }
            if (place_[column] != unseen) heap.remove(place_[column]);
            settle(column);
        } else if (place_[column] == unseen) {
            heap.push(column, -distance);
        } else {
            nearness_[column] = -distance;
            heap.rise(place_[column]);
        }
    }
    row_price_[row] += distance_;
}

void Assignment::settle(int column)
{
    place_[column] = settled;
    settled_columns_.push_back(column);
    column_price_[column] -= distance_;
    from_column_[row_of_[column]] = column;
    reached_rows_.push_back(row_of_[column]);
}

void Assignment::settle_nearest()
{
    if (heap_size_ == 0) return;
    Heap heap = nearest_columns();
    distance_ = -nearness_[heap_[0]];
    while (heap_size_ > 0 && nearness_[heap_[0]] == -distance_) {
        const int column = int(heap.pop());
        if (is_free(column)) end_ = column;
        else settle(column);
    }
}

/// Whether any path leads from the root to a free column. A row that has none never gets one: so all rows without a path together take
/// one walk through a singular matrix, not one each.
bool Assignment::can_end(int root)
{
    reached_rows_.assign(1, root);
    settled_columns_.clear();
    bool found = false;
    for (std::size_t next = 0; next < reached_rows_.size() && !found; ++next) {
        const int row = reached_rows_[next];
        for (std::int64_t k = w_.start[row]; k < w_.start[row + 1] && !found; ++k) {
            const int column = w_.column[k];
            found = is_free(column);
            if (found || place_[column] == settled || hopeless_[row_of_[column]]) continue;
            place_[column] = settled;
            settled_columns_.push_back(column);
            reached_rows_.push_back(row_of_[column]);
        }
    }
    for (const int column : settled_columns_) place_[column] = unseen;
    return found;
}

/// The logarithms of entries from the first `source_rows` rows. place(i, j, take) calls take(row, column) for each place that entry
/// (i, j) goes to.
template <class Place>
Weights collect_weights(const Matrix& matrix, int source_rows, int rows, int columns, int threads, const Place& place)
{
    const Rows& source = matrix.rows;
    const int chunks = chunks_for(threads, source.entries());
    const std::vector<int> cuts = even_cuts(std::span(source.start, source_rows + 1), chunks);
    const auto produce = [&](int chunk, const auto& emit) {
        for (int i = cuts[chunk]; i < cuts[chunk + 1]; ++i)
            for (int k = source.first(i); k < source.end(i); ++k) {
                const double size = magnitude(matrix, k);
                if (size > 0 && size <= largest) place(i, source.column(k), [&](int row, int column) { emit(row, column, size); });
            }
    };
    Weights result;
    result.columns = columns;
    const auto allocate = [&](std::int64_t count) {
        result.column = Buffer<int>(count);
        result.weight = Buffer<double>(count);
    };
    group_by_key(result.start, rows, chunks, produce, allocate, [&](std::int64_t at, int column, double size) {
        result.column[at] = column;
        result.weight[at] = std::log(size);
    });
    return result;
}

} // namespace

double magnitude(const Matrix& matrix, std::int64_t entry)
{
    const double* a = matrix.values;
    if (!is_complex(matrix.type)) return std::abs(a[entry]);
    const double real = a[2 * entry], imaginary = a[2 * entry + 1], square = real * real + imaginary * imaginary;
    return square > 1e-280 && square < 1e280 ? std::sqrt(square) : std::hypot(real, imaginary);     // mostly the quick way
}

Weights log_magnitudes(const Matrix& matrix, int leading, int threads)
{
    const bool triangle = is_symmetric(matrix.type);
    return collect_weights(matrix, leading, leading, leading, threads, [=](int i, int j, const auto& take) {
        if (j >= leading) return;
        take(i, j);
        if (triangle && i != j) take(j, i);
    });
}

Weights log_couplings(const Matrix& matrix, int split, int leading, int threads)
{
    return collect_weights(matrix, split, leading - split, split, threads, [=](int i, int j, const auto& take) {
        if (j >= split && j < leading) take(j - split, i);
    });
}

Matching find_matching(Weights weights, std::vector<double> column_weight)
{
    for (std::int64_t k = 0; k < weights.start.back(); ++k) weights.weight[k] -= column_weight[weights.column[k]];
    Matching matching{std::vector<int>(weights.columns, -1), std::vector<double>(weights.rows()), std::vector<double>(weights.columns)};
    Assignment(weights, matching).run();
    for (double& price : matching.row_log) price = -price;
    for (int j = 0; j < weights.columns; ++j) matching.column_log[j] = -matching.column_log[j] - column_weight[j];
    return matching;
}

void complete(Matching& matching)
{
    const int n = int(matching.row_of.size());
    std::vector<bool> has_column(n);
    for (const int row : matching.row_of)
        if (row >= 0) has_column[row] = true;
    for (int i = 0; i < n; ++i) {
        if (has_column[i]) continue;
        int end = i;                                        // of the chain i -> row_of[i] -> ...
        while (matching.row_of[end] >= 0) end = matching.row_of[end];
        matching.row_of[end] = i;
        if (end == i) matching.row_log[i] = 0;
    }
}

Matching find_diagonal(Weights weights)
{
    std::vector<double> heaviest(weights.columns, -largest);
    for (std::int64_t k = 0; k < weights.start.back(); ++k) {
        double& weight = heaviest[weights.column[k]];
        weight = std::max(weight, weights.weight[k]);
    }
    for (double& weight : heaviest)
        if (weight == -largest) weight = 0;
    Matching matching = find_matching(std::move(weights), std::move(heaviest));
    complete(matching);
    return matching;
}

} // namespace vx
