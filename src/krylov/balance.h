#pragma once

#include <span>
#include <vector>

#include "sparse/entries.h"

namespace vx {

/// Rows and columns of a general matrix in an order and a scale that suit incomplete factors: large entries on the diagonal, all
/// others at most as large, and little fill. With B = P Dr A Dc Qᵀ the system A y = x becomes B (Q Dc⁻¹ y) = P Dr x.
class Balance {
public:
    enum class Order { matched, fill_reducing };        // matched: rows follow the columns that they belong to, which stay

    Balance() = default;
    /// graph: the neighbours in A, where they are known. before: that of a matrix with the same entries and other values, whose
    /// fill-reducing order serves again where the same rows and columns belong together. prefers_diagonal: rows stay where moving them gains little.
    template <class T> Balance(const Entries<T>& A, Order order, Pattern graph = {}, const Balance* before = nullptr, bool prefers_diagonal = false);

    /// B; columns ascend in no row.
    template <class T> Sparse<T> matrix(const Entries<T>& A) const;

    /// z := P Dr x
    template <class T> void into(std::span<const T> x, std::span<T> z) const;
    /// y := Dc Qᵀ z
    template <class T> void back(std::span<const T> z, std::span<T> y) const;
    /// For the transposed system: z := Q Dc x and y := Dr Pᵀ z
    template <class T> void into_transposed(std::span<const T> x, std::span<T> z) const;
    template <class T> void back_transposed(std::span<const T> z, std::span<T> y) const;

    bool moves_rows() const;
    /// The logarithm of det B / det A, as moduli.
    double log_scale() const;
    /// How many times larger than the matrix an exact factor would be. Told for fill-reducing orders.
    double growth() const { return growth_; }

private:
    bool matches(const std::vector<int>& row_of) const;

    struct Side { std::vector<int> position; std::vector<double> scale; };
    Side row_, column_;
    double growth_ = 0;
};

} // namespace vx
