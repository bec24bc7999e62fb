/*
 * Turns a general matrix A into a matrix B that suits incomplete factors, and carries vectors
 * between the two systems. The constructor first matches a row to each column and takes scales
 * from the logarithms of that matching, then picks an order for the columns and lets the matched
 * rows follow, so that matched entries land on the diagonal. What it leaves behind is a position
 * and a scale for each row and column, which matrix(), the vector maps and log_scale() only read.
 * To solve with A, build B with matrix(), take x through into(), solve with B and return through
 * back(); the transposed pair does the same with the two sides exchanged.
 */
#include "krylov/balance.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>

#include "krylov/spatial.h"
#include "order/matching.h"
#include "order/ordering.h"
#include "order/preprocess.h"
#include "sparse/adjacency.h"
#include "sparse/algebra.h"
#include "sparse/permutation.h"
#include "symbolic/elimination_tree.h"

namespace vx {

namespace {

/// Powers of two, which round nothing.
std::vector<double> factors(const std::vector<double>& logarithms)
{
    std::vector<double> result(logarithms.size());
    // Each natural logarithm is rounded to the nearest power of two: ln 3 = 1.0986 is 1.58 in
    // units of ln 2, which rounds to 2 and gives the factor 4. Scaled entries are therefore within
    // a factor of two of what exact scales would give, since row and column each err by at most
    // √2.
    std::ranges::transform(logarithms, result.begin(), [](double x) { return std::ldexp(1, int(std::lround(x / std::numbers::ln2))); });
    return result;
}

/// Minimum degree, which suits networks. Where exact factors would be many times larger than the matrix, neighbours stay together, unless
/// a few long rows forbid it. growth: how many times.
std::vector<int> find_order(const Pattern& graph, double& growth)
{
    // growth compares both triangles of the exact factor with the matrix, its diagonal included.
    // It stays infinite for a spatial graph, where no exact factor is evaluated. For 1000 rows and
    // 5000 entries the mean is 5, so a row longer than 250 keeps minimum degree whatever the fill.
    constexpr double much_fill = 10, long_row = 50;
    growth = std::numeric_limits<double>::infinity();
    if (!is_spatial(graph)) {
        const double entries = graph.entries() + graph.n;
        Evaluation exact = evaluate(graph, order(graph, {}, {.method = Plan::Method::amd}).perm, 1);
        growth = 2 * std::accumulate(exact.shape.count.begin(), exact.shape.count.end(), 0.0) / entries;
        if (growth < much_fill || longest_row(graph) > long_row * entries / std::max(graph.n, 1)) return std::move(exact.perm);
    }
    return order_by_levels(graph);
}

// position must be a permutation, or places of z would stay unset. x and z must not overlap, as z
// is written out of order while x is still being read.
template <class T> void scatter(std::span<const T> x, const std::vector<int>& position, const std::vector<double>& scale, std::span<T> z)
{
    for (std::size_t i = 0; i < x.size(); ++i) z[position[i]] = x[i] * scale[i];
}

template <class T> void gather(std::span<const T> z, const std::vector<int>& position, const std::vector<double>& scale, std::span<T> y)
{
    for (std::size_t i = 0; i < y.size(); ++i) y[i] = z[position[i]] * scale[i];
}

/// No matching is heavier than a diagonal that has the largest entry of each row.
template <class T> Matching match(const Entries<T>& A, bool prefers_diagonal)
{
    const int n = A.rows.n;
    const Matrix matrix{is_complex_value<T> ? MatrixType::complex_general : MatrixType::real_general, A.rows, reinterpret_cast<const double*>(A.values)};
    std::vector<double> largest(n), own(n);
    A.each([&](int i, int j, T value) {
        largest[i] = std::max(largest[i], std::abs(value));
        if (i == j) own[i] = std::abs(value);
    });
    Matching matching{identity(n), std::vector<double>(n), std::vector<double>(n)};
    const auto is_usable = [](double size) { return size > 0 && std::isfinite(size); };
    const auto log = [](double size) { return std::log(size); };
    // The test also demands that each diagonal entry is positive and finite, because its logarithm
    // becomes the scale. Rows stay in place and columns keep the factor 1: a row with 8 on the
    // diagonal and 2 beside it gets 1/8 and becomes 1 and 0.25.
    if (own == largest && std::ranges::all_of(own, is_usable)) {
        std::ranges::transform(own, matching.row_log.begin(), [](double size) { return -std::log(size); });
    } else if (prefers_diagonal) {                          // as the direct solver does, in much less time where flows make large entries beside it
        Preprocessing found = preprocess(matrix, {.type = matrix.type, .matching = Plan::Matching::pairs, .prefers_diagonal = true, .scaling = true});
        // Without a matched row for each column the identity from above stands. The scales arrive
        // as factors, so they are turned into logarithms, the form that factors() expects.
        if (!found.matched_row.empty()) matching.row_of = std::move(found.matched_row);
        if (found.scaling) {
            std::ranges::transform(found.scaling->row, matching.row_log.begin(), log);
            std::ranges::transform(found.scaling->column, matching.column_log.begin(), log);
        }
    } else matching = find_diagonal(log_magnitudes(matrix, n, 1));
    keep_usable(matching);
    return matching;
}

} // namespace

template <class T> Balance::Balance(const Entries<T>& A, Order wanted, Pattern graph, const Balance* before, bool prefers_diagonal)
{
    const int n = A.rows.n;
    const Matching matching = match(A, prefers_diagonal);
    row_.scale = factors(matching.row_log);
    column_.scale = factors(matching.column_log);

    // The scales above are always taken from the new values; only positions and growth are
    // inherited. This saves the ordering, and it is valid only if each matched pair shares a
    // position in the earlier order, since otherwise matched entries would leave the diagonal.
    if (wanted == Order::fill_reducing && before && before->matches(matching.row_of)) {
        row_.position = before->row_.position;
        column_.position = before->column_.position;
        growth_ = before->growth_;
        return;
    }
    // column[k] is the column that goes to place k. For Order::matched it stays the identity, so
    // that only rows move.
    std::vector<int> column = identity(n);              // by position
    if (wanted == Order::fill_reducing) {
        // A graph from the caller describes A with its rows in place. Once the matching moves a
        // row, other entries lie on the diagonal and the neighbours change, so the graph is built
        // again from the moved rows.
        if (graph.n != n || matching.row_of != column) graph = adjacency(A.rows, matching.row_of);
        column = find_order(graph, growth_);
    }
    row_.position.resize(n);
    column_.position.resize(n);
    // Inverts the order and sends each row to the place of its column. With column = {2, 0, 1},
    // column 2 and the row matched to it both get place 0, which puts their common entry at B(0,
    // 0).
    for (int k = 0; k < n; ++k) {
        column_.position[column[k]] = k;
        row_.position[matching.row_of[column[k]]] = k;
    }
}

/// Whether the rows that belong to the columns stand where these do.
bool Balance::matches(const std::vector<int>& row_of) const
{
    if (row_of.size() != column_.position.size()) return false;
    for (std::size_t j = 0; j < row_of.size(); ++j)
        if (row_.position[row_of[j]] != column_.position[j]) return false;
    return true;
}

template <class T> Sparse<T> Balance::matrix(const Entries<T>& A) const
{
    const int n = A.rows.n, count = A.rows.entries();
    Sparse<T> result{A.columns, false, std::vector<int>(n + 1), LargeVector<int>(count), LargeVector<T>(count)};
    // Row lengths are stored one place further on, so that the running sum turns them into starts.
    // Rows of 2, 3 and 1 entries at places 1, 2 and 0 give {0, 1, 3, 6}.
    for (int i = 0; i < n; ++i) result.start[row_.position[i] + 1] = A.rows.end(i) - A.rows.first(i);
    std::partial_sum(result.start.begin(), result.start.end(), result.start.begin());
    for (int i = 0; i < n; ++i) {
        int place = result.start[row_.position[i]];
        for (int k = A.rows.first(i); k < A.rows.end(i); ++k) {
            const int j = A.rows.index[k];
            // Entries keep the sequence they have in A while their columns are renumbered, which
            // is why the columns of a row come out unsorted.
            result.column[place] = column_.position[j];
            result.value[place++] = A.values[k] * (row_.scale[i] * column_.scale[j]);
        }
    }
    return result;
}

// Going in uses the row side and coming back the column side; the transposed system exchanges
// them, because Bᵀ = Q Dc Aᵀ Dr Pᵀ.
template <class T> void Balance::into(std::span<const T> x, std::span<T> z) const { scatter(x, row_.position, row_.scale, z); }
template <class T> void Balance::back(std::span<const T> z, std::span<T> y) const { gather(z, column_.position, column_.scale, y); }
template <class T> void Balance::into_transposed(std::span<const T> x, std::span<T> z) const { scatter(x, column_.position, column_.scale, z); }
template <class T> void Balance::back_transposed(std::span<const T> z, std::span<T> y) const { gather(z, row_.position, row_.scale, y); }

// Permutations change only the sign of a determinant, so the factors alone count. Row factors 2
// and 4 with column factors of 1 give ln 8, to be subtracted from ln |det B| to get ln |det A|.
double Balance::log_scale() const
{
    double sum = 0;
    for (const Side* side : {&row_, &column_})
        for (const double factor : side->scale) sum += std::log(factor);
    return sum;
}

// The positions agree exactly when each column is matched to the row of its own number, however
// both are ordered.
bool Balance::moves_rows() const { return row_.position != column_.position; }

#define VX_FOR(T)                                                                                                              \
    template Balance::Balance(const Entries<T>&, Order, Pattern, const Balance*, bool);                                        \
    template Sparse<T> Balance::matrix(const Entries<T>&) const;                                                               \
    template void Balance::into(std::span<const T>, std::span<T>) const;                                                       \
    template void Balance::back(std::span<const T>, std::span<T>) const;                                                       \
    template void Balance::into_transposed(std::span<const T>, std::span<T>) const;                                            \
    template void Balance::back_transposed(std::span<const T>, std::span<T>) const;
VX_FOR(double)
VX_FOR(Complex)
#undef VX_FOR

} // namespace vx
