#include "sparse/norms.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/vector.h"

namespace vx {

namespace {

/// merge(total, modulus) for every entry, with one total for each row or column.
template <class T, class Merge> std::vector<double> merged(const Entries<T>& A, Side side, Merge&& merge)
{
    std::vector<double> totals(side == Side::rows ? A.rows.n : A.columns);
    A.each([&](int i, int j, T value) {
        const double size = std::abs(value);
        merge(totals[side == Side::rows ? i : j], size);
        if (A.triangle && i != j) merge(totals[side == Side::rows ? j : i], size);
    });
    return totals;
}

} // namespace

template <class T> double frobenius_norm(const Entries<T>& A)
{
    const auto squares = [&](double unit) {
        double sum = 0;
        A.each([&](int i, int j, T value) { sum += (A.triangle && i != j ? 2 : 1) * std::norm(value / unit); });
        return sum;
    };
    return root_of_squares(squares, [&] { return largest(largest_moduli(A, Side::rows)); });
}

template <class T> std::vector<double> sums_of_moduli(const Entries<T>& A, Side side)
{
    return merged(A, side, [](double& total, double size) { total += size; });
}

template <class T> std::vector<double> largest_moduli(const Entries<T>& A, Side side)
{
    return merged(A, side, [](double& total, double size) { total = std::max(total, size); });
}

template <class T> double sum_of_row_sums(const Entries<T>& A)
{
    std::vector<T> sums(A.rows.n);
    A.each([&](int i, int, T value) { sums[i] += value; });
    return std::accumulate(sums.begin(), sums.end(), 0.0, [](double total, T sum) { return total + std::abs(sum); });
}

#define VX_FOR(T)                                                                                                              \
    template double frobenius_norm(const Entries<T>&);                                                                         \
    template std::vector<double> sums_of_moduli(const Entries<T>&, Side);                                                      \
    template std::vector<double> largest_moduli(const Entries<T>&, Side);                                                      \
    template double sum_of_row_sums(const Entries<T>&);
VX_FOR(double)
VX_FOR(Complex)
#undef VX_FOR

} // namespace vx
