#pragma once

#include <span>
#include <vector>

#include "krylov/iterative_solver.h"
#include "sparse/arrange.h"
#include "sparse/fingerprint.h"

namespace vx {

/// The share of entries in columns that no row shortly before has used. Steps wait for the memory there.
double share_out_of_reach(const Rows& rows);

/// An order for a symmetric matrix whose neighbours are far from each other, which brings them together: steps wait less for the memory then, and an
/// incomplete factor is better. It depends on the pattern alone.
class NearOrder {
public:
    /// Does nothing if there is an order already, or where neighbours are near enough.
    void find(const Rows& rows);
    bool is_empty() const { return position_.empty(); }

    /// Where each row goes.
    const std::vector<int>& position() const { return position_; }
    /// The entries of a matrix in this order, numbered from 1.
    const Arranged& place(const Rows& rows);

private:
    std::vector<int> position_;
    Arranged placed_;
    PatternPrint pattern_;                      // of the matrix whose entries these are
};

/// One right-hand side, with the caller's matrix or one in another order.
template <class T> struct Task {
    const IterativeCall& call;
    const CallersSystem<T>& A;
    std::span<const T> b, guess;                // guess: where to begin, if that is better than zero
};

/// The caller's system in such an order. It lives as long as the call, since the next one may have other values.
template <class T> class MovedSystem {
public:
    MovedSystem(NearOrder& order, const IterativeCall& original, double tolerance)
        : position_(order.position()), call_(original), b_(original.n), guess_(original.n), A_(moved(order), original.threads, tolerance)
    {
    }

    const IterativeCall& call() const { return call_; }
    /// Holds until the next one.
    Task<T> move(const Task<T>& original)
    {
        for (std::size_t i = 0; i < position_.size(); ++i) b_[position_[i]] = original.b[i], guess_[position_[i]] = original.guess[i];
        return {call_, A_, b_, guess_};
    }
    void move_back(std::span<const T> x, std::span<T> to) const
    {
        for (std::size_t i = 0; i < position_.size(); ++i) to[i] = x[position_[i]];
    }

private:
    Matrix moved(NearOrder& order)
    {
        Sparse<T> own;
        const Entries<T> A = entries_of(call_, own);
        const Arranged& placed = order.place(A.rows);
        values_.reserve(placed.source.size());
        for (const int source : placed.source) values_.push_back(A.values[source]);
        call_.ia = placed.start.data();
        call_.ja = placed.column.data();
        call_.a = reinterpret_cast<const double*>(values_.data());
        return matrix_of(call_);
    }

    const std::span<const int> position_;
    IterativeCall call_;
    std::vector<T> values_, b_, guess_;
    const CallersSystem<T> A_;
};

} // namespace vx
