#pragma once

#include <span>
#include <vector>

#include "krylov/iterative_solver.h"

namespace vx {

/// The share of entries in columns that no row shortly before has used. Steps wait for the memory there.
double share_out_of_reach(const Rows& rows);

/// Where each row of a symmetric matrix has to go if neighbours are to stand near each other: steps wait less for the memory then, and an incomplete factor
/// is better. Empty where they are near enough.
template <class T> std::vector<int> near_positions(const Entries<T>& A);

/// One right-hand side, with the caller's matrix or one in another order.
template <class T> struct Task {
    const IterativeCall& call;
    const CallersSystem<T>& A;
    std::span<const T> b, guess;                // guess: where to begin, if that is better than zero
};

/// The caller's system in another order. It lives as long as the call, since the next one may have other values.
template <class T> class MovedSystem {
public:
    MovedSystem(std::span<const int> position, const IterativeCall& original, double tolerance)
        : position_(position), matrix_(moved(original)), call_(original), b_(original.n), guess_(original.n), A_(matrix_of(call()), original.threads, tolerance)
    {
    }

    const IterativeCall& call()
    {
        call_.ia = matrix_.start.data();
        call_.ja = matrix_.column.data();
        call_.a = reinterpret_cast<const double*>(matrix_.value.data());
        return call_;
    }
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
    Sparse<T> moved(const IterativeCall& original) const
    {
        Sparse<T> own, result = permuted<T>(entries_of(original, own), position_);
        for (int& start : result.start) ++start;
        for (int& column : result.column) ++column;
        return result;
    }

    const std::span<const int> position_;
    const Sparse<T> matrix_;                    // numbered from 1
    IterativeCall call_;
    std::vector<T> b_, guess_;
    const CallersSystem<T> A_;
};

} // namespace vx
