#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "krylov/methods.h"
#include "sparse/huge_solutions.h"
#include "sparse/product.h"

namespace vx {

/// The caller's matrix, numbered from 0 and with ascending columns. Its values stay where they are, unless they have to be sorted; what
/// has to be copied goes to `own`.
template <class T> Entries<T> numbered(const Matrix& matrix, bool triangle, Sparse<T>& own)
{
    const Rows& rows = matrix.rows;
    const T* const values = reinterpret_cast<const T*>(matrix.values);
    for (int i = 0; i < rows.n; ++i)
        if (!std::is_sorted(rows.index + rows.first(i), rows.index + rows.end(i))) return own = sorted_copy(rows, triangle, values);
    const auto from_0 = [base = rows.base](int number) { return number - base; };
    own.start.resize(rows.n + 1);
    own.column.resize(rows.entries());
    std::transform(rows.start, rows.start + rows.n + 1, own.start.begin(), from_0);
    std::transform(rows.index, rows.index + rows.entries(), own.column.begin(), from_0);
    return {own, rows.n, triangle, values};
}

/// For the methods, and for a look at what they found.
template <class T> struct CallersSystem : Operator<T> {
    /// tolerance: of the residual, in relation to b.
    CallersSystem(const Matrix& matrix, int threads, double tolerance)
        : Operator<T>(product_of(plain_), product_of(transposed_)), matrix_(matrix), plain_(matrix, false, threads), transposed_(matrix, true, threads),
          huge_(std::min(1e8, 1e14 * tolerance)) {}
    CallersSystem(const CallersSystem&) = delete;

    /// ‖b - A x‖ / ‖b‖, or ‖b - A x‖ for b = 0. backward: null or gets the largest error of an equation in relation to its terms.
    double residual(std::span<const T> x, std::span<const T> b, double* backward = nullptr) const
    {
        if (std::ranges::all_of(x, [](T value) { return value == T(0); })) {
            const double size = norm(b);
            return size == 0 ? 0 : size / size;                         // NaN for such a b
        }
        const Comparison& found = compare(x, b);
        if (backward) *backward = found.fit.backward;
        if (found.terms > hopeless) return std::numeric_limits<double>::infinity();
        return norm(found.r) / (found.size == 0 ? 1 : found.size);
    }

    /// b - A x, as exact as the residual.
    std::vector<T> difference(std::span<const T> x, std::span<const T> b) const { return compare(x, b).r; }

    /// Reduces the residual if x is so huge that the rounding of its entries shows there. False: it isn't.
    bool balance_roundings(std::span<T> x, std::span<const T> b) const
    {
        if (!is_huge(compare(x, b))) return false;
        vx::balance_roundings<T>(entries(), x, comparison_.r);
        return true;
    }

    /// The residual that shows which equations are off: `tolerance`, or less where that of the largest right-hand side is in units so much larger.
    double telling_residual(std::span<const T> x, std::span<const T> b, double tolerance) const
    {
        const Comparison& found = compare(x, b);
        if (!(found.fit.backward > off)) return tolerance;
        std::vector<double> units(b.size());
        entries().each([&](int i, int column, T value) {
            const int j = column - matrix_.rows.base;
            units[i] = std::max(units[i], std::abs(value));
            if (is_symmetric(matrix_.type)) units[j] = std::max(units[j], std::abs(value));
        });
        const auto smaller = [](T x, T y) { return std::abs(x) < std::abs(y); };
        const double largest = units[std::ranges::max_element(b, smaller) - b.begin()];
        for (std::size_t i = 0; i < b.size(); ++i)
            if (std::abs(found.r[i]) > off * found.sizes[i]) tolerance = std::min(tolerance, units[i] / largest);
        return tolerance;
    }

    /// With the caller's numbers.
    Entries<T> entries() const { return {matrix_.rows, matrix_.rows.n, is_symmetric(matrix_.type), reinterpret_cast<const T*>(matrix_.values)}; }
    Entries<T> entries_from_zero(Sparse<T>& own) const { return numbered<T>(matrix_, is_symmetric(matrix_.type), own); }

    static constexpr double off = 1e-4;         // larger errors of an equation, in relation to its terms, are more than little accuracy

private:
    struct Comparison {
        std::vector<T> r;                   // b - A x
        std::vector<double> sizes;          // |b| + |A| |x|
        Fit fit;
        double size;                        // ‖b‖
        double terms;                       // ‖sizes‖ / ‖b‖; 0 for b = 0
    };

    static constexpr double hopeless = 1e18;                            // nothing is left of b beside such terms
    bool is_huge(const Comparison& found) const { return found.terms > huge_ && found.terms <= hopeless; }

    /// Holds until the next one.
    const Comparison& compare(std::span<const T> x, std::span<const T> b) const
    {
        comparison_.r.resize(b.size());
        comparison_.sizes.resize(b.size());
        plain_.residual(1, reinterpret_cast<const double*>(x.data()), reinterpret_cast<const double*>(b.data()),
                        reinterpret_cast<double*>(comparison_.r.data()), &comparison_.fit, comparison_.sizes.data());
        comparison_.size = norm(b);
        comparison_.terms = comparison_.size > 0 ? norm(comparison_.sizes) / comparison_.size : 0;
        if (is_huge(comparison_)) find_exact_residual<T>(entries(), x, b, comparison_.r);
        return comparison_;
    }

    static typename Operator<T>::Product product_of(Product& product)
    {
        return [&product](std::span<const T> x, std::span<T> y) {
            product.multiply(1, reinterpret_cast<const double*>(x.data()), reinterpret_cast<double*>(y.data()));
        };
    }

    Matrix matrix_;
    mutable Product plain_, transposed_;
    const double huge_;                     // rounding errors of larger terms would show beside the tolerance
    mutable Comparison comparison_;         // one object serves one thread at a time, as the products do
};

} // namespace vx
