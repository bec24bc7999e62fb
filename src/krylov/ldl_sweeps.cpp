#include "krylov/ldl_sweeps.h"

#include <limits>

#include "base/threads.h"
#include "base/vectorized.h"
#include "krylov/sparse_dot.h"
#include "sparse/group.h"
#include "sparse/permutation.h"

namespace vx {

namespace {

/// The pivots by row, in the order of elimination.
template <class T> struct Pivots {
    std::vector<int> position;          // by row; rows that are left over have none
    std::vector<int> column;            // by position; -1: the second row of a pivot of two
};

template <class T, class V> Pivots<T> pivots_of(const LdlFactor<T, V>& factor, int n)
{
    const int count = int(factor.order.size());
    Pivots<T> result{std::vector<int>(n, n), std::vector<int>(count, -1)};
    for (int k = 0; k < count; ++k) result.position[factor.order[k]] = k;
    for (int k = 0, c = 0; k < count; k += 1 + factor.columns[c++].wide) result.column[k] = c;
    return result;
}

/// The elimination tree of what was eliminated, which holds also when nothing is dropped.
template <class T, class V>
std::vector<int> tree_of(const Entries<T>& A, const LdlFactor<T, V>& factor, const std::vector<int>& position)
{
    const int count = int(factor.order.size());
    std::vector<int> parent(count, -1), root(count, -1);
    for (int k = 0; k < count; ++k) {
        const int r = factor.order[k];
        for (int entry = A.rows.first(r); entry < A.rows.end(r); ++entry)
            for (int i = position[A.rows.index[entry]], next; i < k; i = next)
                if ((next = std::exchange(root[i], k)) < 0) parent[i] = next = k;
    }
    return parent;
}

/// Gives whole branches to the tasks; what is above them belongs to the last one, `tasks`.
template <class T, class V>
std::vector<int> share(const LdlFactor<T, V>& factor, const std::vector<int>& column, const std::vector<int>& parent, int tasks)
{
    const int count = int(parent.size());
    std::vector<double> work(count + 1);                // of the branch; at the end, of all
    for (int k = 0; k < count; ++k)
        if (column[k] >= 0) work[k] = factor.columns[column[k]].size + 1;
    for (int k = 0; k < count; ++k) work[parent[k] < 0 ? count : parent[k]] += work[k];
    const double all = work[count];
    std::vector<int> task(count, tasks);
    double given = 0;
    for (int k = count; k-- > 0;) {
        if (k + 1 < count && column[k + 1] < 0) task[k] = task[k + 1];          // pairs stay together
        else if (parent[k] >= 0 && task[parent[k]] < tasks) task[k] = task[parent[k]];
        else if (work[k] < all / (2 * tasks)) {
            task[k] = int(given / all * tasks);
            given += work[k];
        }
    }
    if (given < all / 4) std::ranges::fill(task, tasks);            // a chain, in which each row waits for the one before
    return task;
}

} // namespace

template <class T> template <class V>
LdlSweeps<T>::LdlSweeps(Sparse<T> A, LdlFactor<T, V>& factor)
{
    const int n = A.rows(), count = int(factor.order.size());
    auto pivots = pivots_of(factor, n);
    std::vector<int> &position = pivots.position, &column = pivots.column;      // lambdas can't capture structured bindings with all compilers
    const std::vector<int> task = share(factor, column, tree_of<T>(A, factor, position), tasks);
    A = {};
    std::vector<int> sorted(count);
    const std::vector<int> start = distribute(tasks + 1, identity(count), sorted, [&](int k) { return task[k]; });
    split_ = start[tasks];
    for (const int k : sorted) rows_.push_back(factor.order[k]);
    rows_.insert(rows_.end(), factor.late.begin(), factor.late.end());
    for (std::size_t k = 0; k < rows_.size(); ++k) position[rows_[k]] = int(k);
    if (split_ > 0) apart_.resize(std::size_t(tasks) * (n - split_));

    std::size_t steps = 0, values = 0;
    pivots_.reserve(factor.columns.size());
    for (int t = 0; t <= tasks; ++t) {
        first_[t] = pivots_.size();
        for (int k = start[t]; k < start[t + 1]; ++k) {
            if (column[sorted[k]] < 0) continue;
            const auto& c = factor.columns[column[sorted[k]]];
            const T determinant = c.wide ? c.d * c.f - c.e * c.e : c.d;
            pivots_.push_back({k, 0, c.size, c.wide, steps, values, (c.wide ? c.f : T(1)) / determinant, -c.e / determinant, c.d / determinant});
            steps += c.size;
            values += c.size * (1 + c.wide);
        }
    }
    first_[tasks + 1] = pivots_.size();

    const auto column_of = [&](const Pivot& pivot) -> const auto& { return factor.columns[column[sorted[pivot.at]]]; };
    const int longest = pack_values<V>(values, position, column_of);
    factor.values = {};             // before there is room for the rows, so that never all of both factors is there
    if (longest <= std::numeric_limits<std::uint16_t>::max()) pack_steps<std::uint16_t>(steps, position, column_of);
    else pack_steps<int>(steps, position, column_of);
    factor.rows = {};
    factor.columns = {};
}

/// Returns the longest step from a pivot to one of its rows.
template <class T> template <class V>
int LdlSweeps<T>::pack_values(std::size_t count, const std::vector<int>& position, const auto& column_of)
{
    Buffer<V>& packed = values_.template emplace<Buffer<V>>(count);
    int longest = 0;
    for (Pivot& pivot : pivots_) {
        const auto& c = column_of(pivot);
        const int width = 1 + c.wide;
        pivot.inner = pack(c, position, [&](int i, int to, int row) {
            for (int k = 0; k < width; ++k) packed[pivot.value + to * width + k] = c.value[k * c.size + i];
            longest = std::max(longest, row - pivot.at);
        });
    }
    return longest;
}

template <class T> template <class Step>
void LdlSweeps<T>::pack_steps(std::size_t count, const std::vector<int>& position, const auto& column_of)
{
    Buffer<Step>& packed = steps_.template emplace<Buffer<Step>>(count);
    for (const Pivot& pivot : pivots_)
        pack(column_of(pivot), position, [&](int, int to, int row) { packed[pivot.step + to] = Step(row - pivot.at); });
}

/// Calls put(i, to, row) for each entry i of a column: where it comes to stand in it, and the position of its row. Returns how many are within
/// the branch.
template <class T> template <class Column, class Put>
int LdlSweeps<T>::pack(const Column& c, const std::vector<int>& position, Put&& put) const
{
    int inner = 0, outer = c.size;
    for (int i = c.size; i-- > 0;) {
        const int row = position[c.row[i]];
        put(i, row < split_ ? inner++ : --outer, row);
    }
    return inner;
}

/// x[step] -= the rows from .. to-1 of a pivot's columns times its own part of the vector
template <class T, class V, class Step> inline void push(bool wide, const V* l, const Step* step, int from, int to, T own, T second, T* x)
{
    const Multiples<T> one(own), other(second);
    if (!wide)
        for (int i = from; i < to; ++i) one.subtract(one(l[i]), x[step[i]]);
    else
        for (int i = from; i < to; ++i) one.subtract(one(l[2 * i]) + other(l[2 * i + 1]), x[step[i]]);
}

/// Some pivots after each other. What they subtract from rows outside of their branch goes to `outside`.
template <class T, class V, class Step, class Pivot>
VECTORIZED void push_all(const Pivot* first, const Pivot* last, const V* values, const Step* steps, T* x, T* outside)
{
    for (const Pivot* p = first; p < last; ++p) {
        const T own = x[p->at], second = p->wide ? x[p->at + 1] : T();
        push(p->wide, values + p->value, steps + p->step, 0, p->inner, own, second, x + p->at);
        push(p->wide, values + p->value, steps + p->step, p->inner, p->size, own, second, outside + p->at);
    }
}

/// Fetches from memory what lies so many bytes before an array that is read now.
template <class X> INLINE void fetch_before(const X* array, int count)
{
    constexpr int distance = 2048, line = 64;
    const char* const first = reinterpret_cast<const char*>(array) - distance;
    for (int at = 0; at < count * int(sizeof(X)); at += line) __builtin_prefetch(first + at);
}

/// The way back, beginning with the last one. Processors expect arrays to be read forwards.
template <class T, class V, class Step, class Pivot>
VECTORIZED void pull_all(const Pivot* first, const Pivot* last, const V* values, const Step* steps, T* x)
{
    for (const Pivot* p = last; p > first;) {
        --p;                                                    // not in the condition: there may be no pivots at all
        const Step* const step = steps + p->step;
        const V* const l = values + p->value;
        fetch_before(l, p->size * (1 + p->wide));
        fetch_before(step, p->size);
        if (!p->wide) {
            x[p->at] = x[p->at] * p->d - sparse_dot<1>(l, step, p->size, x + p->at)[0];
            continue;
        }
        const auto [one, other] = sparse_dot<2>(l, step, p->size, x + p->at);
        const T own = x[p->at], second = x[p->at + 1];
        x[p->at] = own * p->d + second * p->e - one;
        x[p->at + 1] = own * p->e + second * p->f - other;
    }
}

template <class T> template <class V, class Step> void LdlSweeps<T>::forward(const V* values, const Step* steps, T* x, int threads) const
{
    const int behind = int(rows_.size()) - split_;
    const auto down = [&](int task, T* outside) {
        push_all(pivots_.data() + first_[task], pivots_.data() + first_[task + 1], values, steps, x, outside);
    };
    if (split_ == 0) return down(tasks, x);
    for_each_in_turn(threads, tasks, [&](int t) {
        T* const apart = apart_.data() + std::size_t(t) * behind;
        std::fill_n(apart, behind, T());
        down(t, behind > 0 ? apart - split_ : x);
    });
    for (int t = 0; t < tasks; ++t)
        for (int i = 0; i < behind; ++i) x[split_ + i] += apart_[std::size_t(t) * behind + i];
    down(tasks, x);
}

template <class T> template <class V, class Step> void LdlSweeps<T>::backward(const V* values, const Step* steps, T* x, int threads) const
{
    const auto up = [&](int task) {
        pull_all(pivots_.data() + first_[task], pivots_.data() + first_[task + 1], values, steps, x);
    };
    up(tasks);
    if (split_ > 0) for_each_in_turn(threads, tasks, up);
}

template <class T> void LdlSweeps<T>::forward(T* x, int threads) const
{
    std::visit([&](const auto& values, const auto& steps) { forward(values.data(), steps.data(), x, threads); }, values_, steps_);
}

template <class T> void LdlSweeps<T>::backward(T* x, int threads) const
{
    std::visit([&](const auto& values, const auto& steps) { backward(values.data(), steps.data(), x, threads); }, values_, steps_);
}

template <class T> std::size_t LdlSweeps<T>::bytes() const
{
    const auto size = [](const auto& buffer) { return buffer.bytes(); };
    return rows_.size() * sizeof(int) + pivots_.size() * sizeof(Pivot) + std::visit(size, steps_) + std::visit(size, values_) +
           apart_.size() * sizeof(T);
}

#define VX_FOR(T)                                                                                                              \
    template class LdlSweeps<T>;                                                                                               \
    template LdlSweeps<T>::LdlSweeps(Sparse<T>, LdlFactor<T>&);                                                                \
    template LdlSweeps<T>::LdlSweeps(Sparse<T>, LdlFactor<T, Single<T>>&);
VX_FOR(double)
VX_FOR(Complex)
#undef VX_FOR

} // namespace vx
