#include "sparse/product.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <numeric>

#include "base/field.h"
#include "base/threads.h"

namespace vx {

namespace {

constexpr int small = 20000;        // entries of a matrix that is not cut into parts
constexpr int part_count = 16;
constexpr std::int64_t worth_threads = 500000;      // products, below which threads cost more than they save
constexpr int chunk = 512;          // rows that are merged at a time
constexpr int group = 4;            // columns that share one sweep over the matrix
constexpr int batch = 32;           // columns whose sums are kept at the same time

/// Calls work(width, k) for groups of columns that begin at k, width being a constant.
template <class Work> void in_groups(int columns, Work&& work)
{
    int k = 0;
    for (; k + group <= columns; k += group) work(std::integral_constant<int, group>{}, k);
    for (; k < columns; ++k) work(std::integral_constant<int, 1>{}, k);
}

/// A sum of products. The measured one also adds up their moduli, within a factor of √2 for complex values: rounding errors are in
/// proportion to that.
template <class T, bool measured> struct Sum {
    T value{};

    void add(T x) { value += x; }
    void add(const Sum& other) { value += other.value; }
};
template <class T> struct Sum<T, true> {
    T value{};
    double size = 0;

    void add(T x)
    {
        value += x;
        size += Field<T>::magnitude(x);
    }
    void add(const Sum& other)
    {
        value += other.value;
        size += other.size;
    }
};

/// Other threads may raise the same maximum. NaN counts as infinite.
void raise(double& maximum, double value)
{
    if (std::isnan(value)) value = std::numeric_limits<double>::infinity();
    const std::atomic_ref shared(maximum);
    for (double old = shared.load(std::memory_order_relaxed); old < value && !shared.compare_exchange_weak(old, value);) {}
}

/// Where the sums of Width columns go: y := sum or y := b - sum. Measured ones tell how large the residual is.
template <class T, int Width, bool measured> class Target {
public:
    using Sums = Sum<T, measured>;

    Target(std::ptrdiff_t n, const T* b, T* y, Fit* fit) : n_(n), b_(b), y_(y), fit_(fit) {}
    Target(const Target&) = delete;
    ~Target()
    {
        if constexpr (measured)
            for (int t = 0; t < Width; ++t) {
                raise(fit_[t].backward, own_[t].backward);
                raise(fit_[t].residual, own_[t].residual);
                raise(fit_[t].right_side, own_[t].right_side);
            }
    }

    void set(int row, const Sums* sums)
    {
        for (int t = 0; t < Width; ++t) {
            const std::ptrdiff_t i = row + t * n_;
            const T b = b_ ? b_[i] : T(0), r = b_ ? b - sums[t].value : sums[t].value;
            if (!measured || y_) y_[i] = r;
            if constexpr (measured) {
                const double residual = Field<T>::magnitude(r), right_side = Field<T>::magnitude(b);
                const double backward = residual == 0 ? 0 : residual / (sums[t].size + right_side);
                if (!(backward <= own_[t].backward)) own_[t].backward = backward;       // a NaN, too
                if (!(residual <= own_[t].residual)) own_[t].residual = residual;
                own_[t].right_side = std::max(own_[t].right_side, right_side);
            }
        }
    }

private:
    std::ptrdiff_t n_;
    const T* b_;
    T* y_;
    Fit* fit_;
    Fit own_[measured ? Width : 1];
};

/// Rows first .. end-1 of the result.
template <class F, int Width, bool measured, class T = typename F::Value>
void gather(const Matrix& matrix, int first, int end, const T* x, Target<T, Width, measured>&& target)
{
    const Rows& rows = matrix.rows;
    const T* values = reinterpret_cast<const T*>(matrix.values);
    const std::ptrdiff_t n = rows.n;
    for (int i = first; i < end; ++i) {
        Sum<T, measured> sum[Width];
        for (int k = rows.first(i); k < rows.end(i); ++k)
            for (int t = 0; t < Width; ++t) sum[t].add(values[k] * x[rows.column(k) + t * n]);
        target.set(i, sum);
    }
}

/// The part's own sums; those of several columns lie side by side.
template <class F, int Width, bool measured, class T = typename F::Value>
void scatter(const Matrix& matrix, const RowPart& part, const T* x, Sum<T, measured>* sums)
{
    const Rows& rows = matrix.rows;
    const T* values = reinterpret_cast<const T*>(matrix.values);
    const std::ptrdiff_t n = rows.n;
    const bool triangle = is_symmetric(matrix.type);
    const auto sum_of = [&](int row) { return sums + std::size_t(row - part.low) * Width; };
    std::fill_n(sums, std::size_t(part.high - part.low) * Width, Sum<T, measured>());
    for (int i = part.first; i < part.end; ++i) {
        Sum<T, measured> own[Width];
        T x_i[Width];
        for (int t = 0; t < Width; ++t) x_i[t] = x[i + t * n];
        for (int k = rows.first(i); k < rows.end(i); ++k) {
            const int j = rows.column(k);
            if (triangle)
                for (int t = 0; t < Width; ++t) own[t].add(values[k] * x[j + t * n]);
            if (!triangle || j != i)
                for (int t = 0; t < Width; ++t) sum_of(j)[t].add(F::mirror(values[k]) * x_i[t]);
        }
        for (int t = 0; t < Width; ++t) sum_of(i)[t].add(own[t]);
    }
}

/// Rows first .. end-1 of the result from the sums of all parts.
template <class T, int Width, bool measured>
void merge(int first, int end, const std::vector<RowPart>& parts, const Sum<T, measured>* sums, Target<T, Width, measured>&& target)
{
    Sum<T, measured> total[chunk * Width];
    for (const RowPart& part : parts) {
        const int low = std::max(first, part.low), high = std::min(end, part.high);
        if (low >= high) continue;
        const Sum<T, measured>* own = sums + (part.sums + low - part.low) * Width;
        for (int k = 0; k < (high - low) * Width; ++k) total[(low - first) * Width + k].add(own[k]);
    }
    for (int i = first; i < end; ++i) target.set(i, total + (i - first) * Width);
}

/// Parts with about the same number of entries, and where they add to.
std::vector<RowPart> cut(const Rows& rows, int threads)
{
    std::vector<RowPart> parts;
    const int entries = rows.entries();
    for (int k = 0, first = 0; k < part_count; ++k) {
        const int stop = int(std::int64_t(entries) * (k + 1) / part_count) + rows.base;
        const int* next = std::lower_bound(rows.start + first, rows.start + rows.n, stop);
        const int end = k + 1 == part_count ? rows.n : int(next - rows.start);
        parts.push_back({first, end, first, end});
        first = end;
    }
    for_each_on_team(entries >= worth_threads ? threads : 1, part_count, [&](int p) {
        RowPart& part = parts[p];
        int low = part.first, high = part.end - 1;
        for (int k = rows.first(part.first); k < rows.first(part.end); ++k) {
            low = std::min(low, rows.column(k));
            high = std::max(high, rows.column(k));
        }
        part.low = low;
        part.high = high + 1;
    });
    return parts;
}

/// Where parts add to the same rows, two have half as many sums as four.
void join(std::vector<RowPart>& parts)
{
    std::vector<RowPart> half;
    for (std::size_t k = 0; k < parts.size(); k += 2) {
        const RowPart &a = parts[k], &b = parts[k + 1];
        half.push_back({a.first, b.end, std::min(a.low, b.low), std::max(a.high, b.high)});
    }
    parts = std::move(half);
}

} // namespace

Product::Product(const Matrix& matrix, bool transposed, int threads) : matrix_(matrix), threads_(team_size(threads))
{
    const Rows& rows = matrix.rows;
    if (!is_symmetric(matrix.type) && !transposed) return;
    const std::int64_t entries = rows.entries();
    parts_ = entries < small ? std::vector<RowPart>{{0, rows.n, 0, rows.n}} : cut(rows, team_size(threads));
    const auto all = [&] { return std::accumulate(parts_.begin(), parts_.end(), std::int64_t(0), [](auto sum, const RowPart& p) { return sum + p.high - p.low; }); };
    while (parts_.size() > 1 && all() > entries / 2) join(parts_);
    for (RowPart& part : parts_) {
        part.sums = sums_;
        sums_ += part.high - part.low;
    }
}

void Product::apply(int columns, const double* x, const double* b, double* y, Fit* fits)
{
    with_field(matrix_.type, [&]<class F>(F) {
        if (fits) apply_as<F, true>(columns, x, b, y, fits);
        else apply_as<F, false>(columns, x, b, y, fits);
    });
}

template <class F, bool measured>
void Product::apply_as(int columns, const double* x_values, const double* b_values, double* y_values, Fit* fits)
{
    using T = typename F::Value;
    const T* x = reinterpret_cast<const T*>(x_values);
    const T* b = reinterpret_cast<const T*>(b_values);
    T* y = reinterpret_cast<T*>(y_values);
    const std::ptrdiff_t n = matrix_.rows.n;
    const auto target = [=]<int Width>(std::integral_constant<int, Width>, int k) {
        return Target<T, Width, measured>(n, b ? b + k * n : nullptr, y ? y + k * n : nullptr, fits + k);
    };
    Sum<T, measured>* sums = scratch_.get<Sum<T, measured>>(sums_ * std::min(columns, batch));
    const int threads = std::int64_t(matrix_.rows.entries()) * columns >= worth_threads ? threads_ : 1;
    if (parts_.empty())
        return for_each_on_team(threads, threads, [&](int piece) {
            const int first = int(n * piece / threads), end = int(n * (piece + 1) / threads);
            in_groups(columns, [&](auto width, int k) { gather<F, width, measured>(matrix_, first, end, x + k * n, target(width, k)); });
        });
    for (int start = 0; start < columns; start += batch) {
        const int count = std::min(batch, columns - start);
        std::atomic<std::size_t> next{0};
        on_team(threads, [&] {
            for (std::size_t p; (p = next++) < parts_.size();)
                in_groups(count, [&](auto width, int k) {
                    scatter<F, width, measured>(matrix_, parts_[p], x + (start + k) * n, sums + k * sums_ + parts_[p].sums * width);
                });
        });
        for_each_on_team(threads, int(n + chunk - 1) / chunk, [&](int piece) {
            const int first = piece * chunk, end = int(std::min<std::ptrdiff_t>(first + chunk, n));
            in_groups(count, [&](auto width, int k) {
                merge<T, width, measured>(first, end, parts_, sums + k * sums_, target(width, start + k));
            });
        });
    }
}

} // namespace vx
