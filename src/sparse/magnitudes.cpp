#include "sparse/magnitudes.h"

#include <cmath>
#include <utility>

#include "base/field.h"
#include "base/random.h"
#include "sparse/rows.h"

namespace vx {

namespace {

double size_of(double x) { return std::abs(x); }
double size_of(Complex x) { return std::sqrt(x.real() * x.real() + x.imag() * x.imag()); }

template <class T> struct Row {
    int* index;
    T* value;

    double size(int k) const { return size_of(value[k]); }

    void exchange(int a, int b)
    {
        std::swap(index[a], index[b]);
        std::swap(value[a], value[b]);
    }

    void order(int a, int b)
    {
        if (size(a) < size(b)) exchange(a, b);
    }

    /// Equal ones keep their order.
    void insert_all(int n)
    {
        for (int k = 1; k < n; ++k) {
            const T own = value[k];
            const int own_index = index[k];
            int to = k;
            for (; to > 0 && size_of(own) > size(to - 1); --to) {
                value[to] = value[to - 1];
                index[to] = index[to - 1];
            }
            value[to] = own;
            index[to] = own_index;
        }
    }

    /// Returns where the pivot is: nothing before it is smaller, nothing after it is larger. For three entries and more.
    int partition(int first, int last)
    {
        const int middle = int((unsigned(first) + unsigned(last)) / 2);
        order(first, middle);
        order(first, last);
        order(middle, last);
        const T pivot = value[middle];
        const int pivot_index = index[middle];
        value[middle] = value[last];
        index[middle] = index[last];
        int i = first, j = last;
        for (;;) {
            while (size(++i) > size_of(pivot)) {}
            while (size(--j) < size_of(pivot)) {}
            if (j <= i) break;
            exchange(i, j);
        }
        value[last] = value[i];
        index[last] = index[i];
        value[i] = pivot;
        index[i] = pivot_index;
        return i;
    }

    /// Leaves parts of up to 40 entries as they are.
    void sort_roughly(int first, int last)
    {
        constexpr int shortest_to_split = 40;
        for (;;) {
            const int i = partition(first, last);
            Range small{first, i - 1}, large{i + 1, last};
            if (small.last - small.first > large.last - large.first) std::swap(small, large);
            if (small.last - small.first >= shortest_to_split) sort_roughly(small.first, small.last);
            if (large.last - large.first < shortest_to_split) return;
            first = large.first;
            last = large.last;
        }
    }
};

} // namespace

template <class T> void sort_by_magnitude(int n, int* index, T* value)
{
    Row<T> row{index, value};
    if (n >= 40) row.sort_roughly(0, n - 1);
    row.insert_all(n);
}

template <class T> void split_by_magnitude(int n, int* index, T* value, int k)
{
    Row<T> row{index, value};
    if (n <= 15) return row.insert_all(n);
    for (int first = 0, last = n - 1;;) {
        const int i = row.partition(first, last);
        if (i < k) first = i + 1;
        else last = i - 1;
        if (k <= first || k > last) return;
        if (last - first == 1) return row.order(first, last);
    }
}

template <class Key> void sort_with(Key* key, int* value, int lo, int hi)
{
    constexpr int long_range = 40;              // where keys in some order would take quadratic time, were the pivot not any of them
    const auto exchange = [=](int i, int j) {
        std::swap(key[i], key[j]);
        std::swap(value[i], value[j]);
    };
    while (lo < hi) {
        if (hi - lo > long_range) exchange(lo + int(mixed(hi) % unsigned(hi - lo)), hi);
        int i = lo, j = hi - 1;
        for (;; ++i, --j) {
            while (key[i] < key[hi]) ++i;
            while (j > i && key[j] > key[hi]) --j;
            if (j <= i) break;
            exchange(i, j);
        }
        exchange(i, hi);
        const bool left = i - lo < hi - i;      // the shorter part by a call, so that these don't pile up
        sort_with(key, value, left ? lo : i + 1, left ? i - 1 : hi);
        (left ? lo : hi) = left ? i + 1 : i - 1;
    }
}

template void sort_with(double*, int*, int, int);
template void sort_with(int*, int*, int, int);
template void sort_by_magnitude(int, int*, double*);
template void sort_by_magnitude(int, int*, Complex*);
template void split_by_magnitude(int, int*, double*, int);
template void split_by_magnitude(int, int*, Complex*, int);

} // namespace vx
