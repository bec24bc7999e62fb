#pragma once

#include <span>

#include "factor/factor.h"
#include "solve/sweeps/lanes.h"

namespace vx {

/// The triangular factors in the order in which a system is solved with them. Symmetric types have L only and go back through
/// its transpose; the transposed system of an LU factor begins with the transpose of U.
struct Triangles {
    bool forward_upper = false;
    bool backward_upper = false;
    bool unit_lower = true;
    const int* before = nullptr;    // interchanges inside each supernode before its forward step
    const int* after = nullptr;     // to be undone after its backward step
    bool in_turn = false;           // Bunch–Kaufman: each interchange comes just before its column
};

/// Solves with the triangular factors on K right-hand sides in factor order, supernode by supernode. J stands for its columns, R
/// for the rows below them:
///
///     forward    x_J := L11⁻¹ · x_J          x_R := x_R - L21 · x_J
///     backward   x_J := x_J - U12 · x_R      x_J := U11⁻¹ · x_J
template <class T, int K> class Sweep {
public:
    using X = Lanes<T, K>;

    Sweep(const Analysis& analysis, const SolveSchedule& schedule, const Factor& factor, const Triangles& triangles, X* x)
        : a_(analysis), w_(schedule), factor_(factor), t_(triangles), x_(x)
    {
    }

    /// Ascending supernodes of one part. What they do to rows of other parts goes to `carried`, by SolveSchedule::place; null: nowhere.
    /// pivots: followed by D⁻¹.
    void forward(std::span<const int> supernodes, X* carried, bool pivots = false) const;

    /// Backwards through these supernodes, last to first. without_outside: links have brought in the rows of other parts.
    void backward(std::span<const int> supernodes, bool without_outside) const;

    /// x_J := D⁻¹ · x_J
    void divide_pivots(int s) const;

    /// Subtracts the product of `from` and the entries between parts in some rows; in transposed systems these rows are columns.
    void subtract_between(int first, int end, const X* from) const;

    /// What a supernode does to its rows in another part, or these to the supernode.
    void forward(const Link& link) const;
    void backward(const Link& link) const;

private:
    /// upper: t_.forward_upper or t_.backward_upper. pairs: t_.in_turn. That goes with L·D·Lᵀ alone, like pivots, which leaves registers free.
    template <bool upper, bool pairs, bool pivots> void forward_all(std::span<const int> supernodes, X* carried) const;
    template <bool upper, bool pairs> void backward_all(std::span<const int> supernodes, bool without_outside) const;
    template <class F> void divide_pivots_as(int s) const;
    void forward_wide(int s, X* carried) const;
    void backward_wide(int s, int below) const;

    const Analysis& a_;
    const SolveSchedule& w_;
    const Factor& factor_;
    const Triangles t_;
    X* x_;
};

} // namespace vx
