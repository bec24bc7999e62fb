#pragma once

#include <vector>

#include "krylov/ldl.h"

namespace vx {

/// One bit for each row of a factor: whether it shares its pivot with a neighbour.
inline bool is_wide(const unsigned* bits, int k) { return bits[k / 32] >> k % 32 & 1; }

/// L and D by position, wherever they are. Row k holds column k of L. A pivot of two rows has pairs of values in its first row, each under
/// the row and a placeholder, and nothing in its second one.
template <class T> struct LdlView {
    int n;
    const unsigned *start, *index;
    const T *L, *D, *D21;               // D21[k]: the entry beside the diagonal of the pivot k, k+1
    const unsigned* wide;
};

template <class T> void solve_lower(const LdlView<T>& f, T* x);                     // x := L⁻¹ x
template <class T> void solve_upper(const LdlView<T>& f, T* x, bool with_diagonal); // x := L⁻ᵀ x, or L⁻ᵀ D⁻¹ x

template <class T> struct LdlArrays {
    static constexpr int placeholder = std::numeric_limits<int>::max();

    Sparse<T> L;                        // what is left over follows as an upper triangle whose diagonal is in D
    std::vector<T> D, D21;
    std::vector<unsigned> wide;
    int left = 0;                       // rows that are left over
    LdlCounts counts;

    operator LdlView<T>() const
    {
        return {int(D.size()), reinterpret_cast<const unsigned*>(L.start.data()), reinterpret_cast<const unsigned*>(L.column.data()),
                L.value.data(), D.data(), D21.data(), wide.data()};
    }
};

/// Factorizes a symmetric matrix, of which the upper triangle is given. position: by row, where it stands in the order of elimination;
/// afterwards, where it ended up. rules.target goes by rows of A.
template <class T> LdlArrays<T> factorize(const Entries<T>& A, LdlRules rules, std::vector<int>& position);

/// The upper factor Lᵀ with its ones, and D as an upper triangle.
template <class T> Sparse<T> upper_factor(const LdlView<T>& f);
template <class T> Sparse<T> pivots(const LdlView<T>& f);

} // namespace vx
