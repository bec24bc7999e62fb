#pragma once

#include "dense/ldl.h"
#include "factor/factor.h"

namespace vx {

/// Adds up the moduli of what the columns of one supernode subtracted from the diagonal of another. sums: by factor column.
template <class F> void add_subtracted(const Analysis& a, const Factor& factor, const Source& source, double* sums)
{
    using T = typename F::Value;
    const int s = source.supernode, width = a.width(s);
    const int* const rows = &a.rows(s)[source.first];
    const Block<const T> left = factor.template lower_block<T>(a, s).part(source.first, 0, source.count, width);
    const auto add = [&](const T* x, const T* y, double size) {
        for (int i = 0; i < source.count; ++i) sums[rows[i]] += size * F::magnitude(x[i]) * F::magnitude(y[i]);
    };
    if (!is_symmetric(factor.type)) {
        const Block<const T> right = factor.template upper_block<T>(a, s).part(source.first - width, 0, source.count, width);
        for (int k = 0; k < width; ++k) add(left.column(k), right.column(k), 1);
        return;
    }
    const Block<const T> d = factor.template lower_block<T>(a, s);
    const auto add_one = [&](int k) { add(left.column(k), left.column(k), F::magnitude(d(k, k))); };
    for_each_pivot(&factor.row_pivot[a.first(s)], width, add_one, [&](int k) {
        add_one(k);
        add_one(k + 1);
        add(left.column(k), left.column(k + 1), 2 * F::magnitude(d(k + 1, k)));
    });
}

/// Adds what the columns of the given supernodes, eliminated before one of the Schur complement, subtract there.
template <class F> void add_subtracted(const Analysis& a, const Factor& factor, int schur, Range supernodes, double* sums)
{
    for (const Source& source : a.sources_of(schur))
        if (source.supernode >= supernodes.first && source.supernode <= supernodes.last && !a.is_schur(source.supernode))
            add_subtracted<F>(a, factor, source, sums);
}

} // namespace vx
