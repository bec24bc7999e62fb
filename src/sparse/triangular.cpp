#include "sparse/triangular.h"

#include "sparse/elementwise.h"

namespace vx {

namespace {

/// d: what x is divided by before it is passed on, or NULL.
template <class T> VECTORIZED void sweep_down(const Entries<T>& columns, const T* d, T* x)
{
    for (int i = 0; i < columns.rows.n; ++i) {
        const T own = d ? x[i] / d[i] : x[i];
        for (int k = columns.rows.first(i), end = columns.rows.end(i); k < end; ++k) {
            T& to = x[columns.rows.index[k]];
            to = add_product(-columns.values[k], own, to);
        }
    }
}

/// The diagonal divides the right-hand side or what is left of it.
template <bool at_first, class T> VECTORIZED void sweep_up(const Entries<T>& U, const T* d, T* x)
{
    for (int i = U.rows.n; i-- > 0;) {
        T sum = at_first ? x[i] / d[i] : x[i];
        for (int k = U.rows.first(i), end = U.rows.end(i); k < end; ++k) sum = add_product(-U.values[k], x[U.rows.index[k]], sum);
        x[i] = at_first ? sum : sum / d[i];
    }
}

} // namespace

template <class T> void solve_unit_lower(const Entries<T>& columns, std::span<T> x)
{
    sweep_down<T>(columns, nullptr, x.data());
}

template <class T> void solve_lower_over_diagonal(const Entries<T>& columns, const T* d, std::span<T> x)
{
    sweep_down(columns, d, x.data());
}

template <class T> void solve_upper(const Entries<T>& U, const T* d, std::span<T> x) { sweep_up<false>(U, d, x.data()); }
template <class T> void solve_diagonal_and_unit_upper(const Entries<T>& U, const T* d, std::span<T> x) { sweep_up<true>(U, d, x.data()); }

#define VX_FOR(T)                                                                                                              \
    template void solve_unit_lower(const Entries<T>&, std::span<T>);                                                           \
    template void solve_lower_over_diagonal(const Entries<T>&, const T*, std::span<T>);                                        \
    template void solve_upper(const Entries<T>&, const T*, std::span<T>);                                                      \
    template void solve_diagonal_and_unit_upper(const Entries<T>&, const T*, std::span<T>);
VX_FOR(double)
VX_FOR(Complex)
#undef VX_FOR

} // namespace vx
