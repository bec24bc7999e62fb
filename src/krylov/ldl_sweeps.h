#pragma once

#include <cstdint>
#include <variant>
#include <vector>

#include "krylov/ldl.h"

namespace vx {

/// Solves with L and D of an incomplete factor, on a copy of L that may have half the bytes.
///
/// Vectors are numbered by position. Branches of the elimination tree that have nothing to do with each other come first, so that threads
/// share them; the rows that all wait for follow, and those that are left over come last. What branches subtract from the rows behind
/// them is gathered apart and added in a fixed order: any number of threads gives the same bits.
template <class T> class LdlSweeps {
public:
    /// A: the matrix that was eliminated. It is released on the way, and so are the entries of the factor.
    template <class V> LdlSweeps(Sparse<T> A, LdlFactor<T, V>& factor);

    const std::vector<int>& rows() const { return rows_; }          // by position
    std::size_t bytes() const;

    void forward(T* x, int threads) const;                          // x := L⁻¹ x
    void backward(T* x, int threads) const;                         // x := L⁻ᵀ D⁻¹ x, which leaves what is left over as it is

private:
    static constexpr int tasks = 16;

    struct Pivot {
        int at;                         // its position; when wide, that of the first of two
        int inner, size;                // rows within the branch come first
        bool wide;
        std::size_t step, value;        // where its rows and values begin
        T d, e, f;                      // the inverse
    };

    template <class V> int pack_values(std::size_t count, const std::vector<int>& position, const auto& column_of);
    template <class Step> void pack_steps(std::size_t count, const std::vector<int>& position, const auto& column_of);
    template <class Column, class Put> int pack(const Column& c, const std::vector<int>& position, Put&& put) const;
    template <class V, class Step> void forward(const V* values, const Step* steps, T* x, int threads) const;
    template <class V, class Step> void backward(const V* values, const Step* steps, T* x, int threads) const;

    int split_ = 0;                     // the first row that several branches wait for
    std::vector<int> rows_;
    std::size_t first_[tasks + 2];      // pivots of each branch, and of what follows
    LargeVector<Pivot> pivots_;
    std::variant<Buffer<int>, Buffer<std::uint16_t>> steps_;        // from the pivot to its rows, short when none is long
    std::variant<Buffer<T>, Buffer<Single<T>>> values_;
    mutable LargeVector<T> apart_;
};

} // namespace vx
