#include "inverse/schur.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>
#include <vector>

#include "factor/subtracted.h"
#include "sparse/product.h"
#include "sparse/values.h"

namespace vx {

namespace {

/// Calls visit(row, column, value) for the stored entries of some supernodes, columns ascending inside each row. The factor may be const.
template <class T, class Factor, class Visit> void for_each_entry(const Analysis& a, Factor& factor, Range supernodes, Visit&& visit)
{
    const int before = a.n - a.plan.schur;
    const bool symmetric = is_symmetric(factor.type);
    for (int s = supernodes.first; s <= supernodes.last; ++s) {
        const auto rows = a.rows(s);
        const auto lower = factor.template lower_block<T>(a, s);
        for (int j = 0; j < a.width(s); ++j)
            for (int i = symmetric ? j : 0; i < int(rows.size()); ++i) visit(rows[i] - before, a.first(s) + j - before, lower(i, j));
        if (symmetric) continue;
        const auto upper = factor.template upper_block<T>(a, s);
        for (int j = 0; j < a.width(s); ++j)
            for (int i = 0; i < upper.rows; ++i) visit(a.first(s) + j - before, rows[a.width(s) + i] - before, upper(i, j));
    }
}

int first_supernode(const Analysis& a) { return a.supernode_of[std::max(a.n - a.plan.schur, 0)]; }

/// for_each_entry() for the supernodes of all parts.
template <class T, class Visit> void for_each_entry(const Analysis& a, const Factor& factor, Visit&& visit)
{
    for_each_part(a, factor, first_supernode(a),
                  [&](const Factor& part, Range supernodes) { for_each_entry<T>(a, part, supernodes, visit); });
}

template <class T> void copy_rows(const Analysis& a, const Factor& factor, int* start, int* column, T* values)
{
    const int n = a.plan.schur;
    const bool symmetric = is_symmetric(factor.type), conjugate = is_hermitian(factor.type);
    std::fill_n(start, n + 1, 0);
    // A column of the lower triangle is a row of the upper one.
    for_each_entry<T>(a, factor, [&](int i, int j, T) { ++start[symmetric ? j : i]; });
    int next = 1;
    for (int i = 0; i <= n; ++i) next += std::exchange(start[i], next);
    for_each_entry<T>(a, factor, [&](int i, int j, T value) {
        if (symmetric) std::swap(i, j);
        const int k = start[i]++ - 1;
        column[k] = j + 1;
        values[k] = value;
        if constexpr (is_complex_value<T>)
            if (conjugate) values[k] = std::conj(value);
    });
    std::copy_backward(start, start + n, start + n + 1);
    start[0] = 1;
}

bool is_full(const Analysis& analysis, const Factor& factor)
{
    const std::int64_t n = analysis.plan.schur;
    return factor.summary.schur_entries == (is_symmetric(factor.type) ? n * (n + 1) / 2 : n * n);
}

} // namespace

void copy_schur(const Analysis& analysis, const Factor& factor, int* start, int* column, void* values)
{
    if (analysis.plan.schur < 1 || factor.summary.schur_entries >= std::numeric_limits<int>::max()) return;
    with_value_type(factor, [&]<class T>(T) { copy_rows(analysis, factor, start, column, static_cast<T*>(values)); });
}

bool add_schur(const Analysis& analysis, const Factor& factor, const SchurWindow& w)
{
    if (analysis.plan.schur < 1) return true;
    if (!is_full(analysis, factor)) return false;
    with_value_type(factor, [&]<class T>(T) {
        const Real<T> alpha = *static_cast<const Real<T>*>(w.alpha), beta = *static_cast<const Real<T>*>(w.beta);
        const Block<T> matrix(static_cast<T*>(w.matrix), w.last_row - w.first_row + 1, w.last_column - w.first_column + 1,
                              w.stride);
        for_each_entry<T>(analysis, factor, [&](int i, int j, T value) {
            if (i < w.first_row || i > w.last_row || j < w.first_column || j > w.last_column) return;
            T& target = matrix(i - w.first_row, j - w.first_column);
            target = alpha * target + beta * value;
        });
    });
    return true;
}

void multiply_by_schur(const Analysis& analysis, const Factor& factor, const double* x, double* y)
{
    std::fill_n(y, std::ptrdiff_t(analysis.plan.schur) * parts(factor.type), 0.0);
    with_field(factor.type, factor.options, [&]<class F>(F) {
        using Wide = typename F::Input;
        const Wide* const from = reinterpret_cast<const Wide*>(x);
        Wide* const to = reinterpret_cast<Wide*>(y);
        const bool symmetric = is_symmetric(factor.type);
        for_each_entry<typename F::Value>(analysis, factor, [&](int i, int j, Wide value) {
            to[i] += value * from[j];
            if (symmetric && i != j) to[j] += Field<Wide, F::hermitian>::mirror(value) * from[i];
        });
    });
}

bool has_schur_digits(const Analysis& a, const Factor& factor)
{
    const double least = factor.options.single_precision ? 1e-3 : 1e-6;
    std::vector<double> sums(factor.files ? 0 : a.n);
    const std::vector<double>& subtracted = factor.files ? factor.files->subtracted : sums;
    bool result = true;
    with_field(factor.type, factor.options, [&]<class F>(F) {
        for (int s = first_supernode(a); s < a.supernodes() && result; ++s) {
            if (!factor.files) add_subtracted<F>(a, factor, s, {0, s - 1}, sums.data());
            const auto pivots = factor.template pivots<typename F::Value>(a, s);
            for (int k = 0; k < pivots.cols; ++k) result = result && F::magnitude(pivots(k, k)) >= least * subtracted[a.first(s) + k];
        }
    });
    return result;
}

std::vector<double> schur_column_sizes(const Analysis& a, const Factor& factor)
{
    constexpr int passes = 8;
    const int n = a.plan.schur;
    std::vector<double> row(n, 1), column(n, 1);
    for (int pass = 0; pass < passes; ++pass) {
        std::vector<double> of_row(n), of_column(n);
        with_field(factor.type, factor.options, [&]<class F>(F) {
            for_each_entry<typename F::Value>(a, factor, [&](int i, int j, typename F::Value value) {
                const double size = F::magnitude(value) / (row[i] * column[j]);
                of_row[i] = std::max(of_row[i], size);
                of_column[j] = std::max(of_column[j], size);
            });
        });
        for (int i = 0; i < n; ++i) {
            if (is_symmetric(factor.type)) of_row[i] = of_column[i] = std::max(of_row[i], of_column[i]);
            if (of_row[i] > 0) row[i] *= std::sqrt(of_row[i]);
            if (of_column[i] > 0) column[i] *= std::sqrt(of_column[i]);
        }
    }
    return column;
}

void replace_schur(const Analysis& analysis, Factor& factor, const Analysis& other_analysis, const Factor& other)
{
    std::vector<int> start(analysis.plan.schur + 1), column(other.summary.schur_entries);
    std::vector<double> values(column.size() * parts(other.type));
    copy_schur(other_analysis, other, start.data(), column.data(), values.data());
    with_field(factor.type, factor.options, [&]<class F>(F) {
        using Wide = typename F::Input;
        const Wide* const from = reinterpret_cast<const Wide*>(values.data());
        const bool upper = is_symmetric(other.type);
        for_each_entry<typename F::Value>(analysis, factor, {first_supernode(analysis), analysis.supernodes() - 1},
                                          [&](int i, int j, typename F::Value& value) {
            if (upper) std::swap(i, j);
            const auto end = column.begin() + start[i + 1] - 1, found = std::lower_bound(column.begin() + start[i] - 1, end, j + 1);
            const Wide better = found != end && *found == j + 1 ? from[found - column.begin()] : 0;
            value = typename F::Value(upper ? Field<Wide, F::hermitian>::mirror(better) : better);
        });
    });
}

bool replace_schur(const Analysis& analysis, Factor& factor, const Matrix& matrix, const LeadingSolve& solve, int threads)
{
    constexpr int most = 64, kept = 1024;               // columns that are solved for together, and that are entered together
    const int n = analysis.n, schur = analysis.plan.schur, before = n - schur, parts = vx::parts(matrix.type);
    const std::size_t length = std::size_t(n) * parts, own = std::size_t(schur) * parts;
    Product product(matrix, false, threads);
    std::vector<double> x(std::min(most, schur) * length), b(x.size()), found(std::min(kept, schur) * own);
    for (int first = 0; first < schur; first += kept) {
        const int end = std::min(schur, first + kept);
        for (int j = first; j < end; j += most) {
            const int count = std::min(most, end - j);
            const auto set_own = [&](std::vector<double>& v, double diagonal) {
                for (int c = 0; c < count; ++c) {
                    std::fill_n(&v[c * length + std::size_t(before) * parts], own, 0.);
                    v[c * length + std::size_t(before + j + c) * parts] = diagonal;
                }
            };
            std::ranges::fill(x, 0);
            set_own(x, -1);
            product.multiply(count, x.data(), b.data());
            set_own(b, 1);
            if (!solve(count, b.data())) return false;
            product.multiply(count, b.data(), x.data());
            for (int c = 0; c < count; ++c) std::copy_n(&x[c * length + std::size_t(before) * parts], own, &found[(j + c - first) * own]);
        }
        with_field(factor.type, factor.options, [&]<class F>(F) {
            using Wide = typename F::Input;
            const Wide* const from = reinterpret_cast<const Wide*>(found.data());
            for_each_entry<typename F::Value>(analysis, factor, {first_supernode(analysis), analysis.supernodes() - 1},
                                              [&](int i, int j, typename F::Value& value) {
                if (j >= first && j < end) value = typename F::Value(from[std::size_t(j - first) * schur + i]);
            });
        });
    }
    return true;
}

} // namespace vx
