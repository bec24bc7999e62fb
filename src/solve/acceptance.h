#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <vector>

#include "base/buffer.h"
#include "base/vector.h"
#include "factor/factor.h"
#include "solve/error_bounds.h"
#include "sparse/product.h"

// Whether x is a solution: how well equations have to hold, and what may be left of b.

namespace vx {

inline double ratio(double part, double whole) { return part == 0 ? 0 : part / whole; }

/// What x should come to. The precision of the factor sets the standard.
class Standard {
public:
    explicit Standard(const Factor& factor)
        : single_(factor.options.single_precision), exact_(single_ ? 1e-3 : ErrorBounds::exact),
          little_(single_ ? 1e-2 : ErrorBounds::little), replaced_(factor.summary.perturbed > 0) {}

    /// Residuals are those of doubles, whatever the factor is.
    static bool is_exact(const Fit& fit) { return fit.backward <= 0x1p-50; }

    /// Each equation is right to ten digits, and what is left is small beside b.
    bool holds(const Fit& fit) const
    {
        return (fit.backward <= exact_ && left(fit) <= little_) || (is_exact(fit) && !replaced_);
    }
    bool holds(const std::vector<Fit>& fits) const
    {
        return std::ranges::all_of(fits, [this](const Fit& fit) { return holds(fit); });
    }
    /// Nothing can be won any more.
    bool is_final(const Fit& fit) const { return holds(fit) || is_exact(fit); }

    /// No solution at all. Callers hear of replaced pivots, so small equations may then be off. Otherwise x may grow until it explains b by
    /// nothing but its size. In single precision that would take little, so there it must do so to the last digit of a double.
    bool is_useless(const Fit& fit) const
    {
        const bool fits = fit.backward <= std::max(exact_, 1e-9) || (replaced_ && left(fit) <= 1e-8);
        return !fits || ((replaced_ || (single_ && !is_exact(fit))) && left(fit) > 1e-2);
    }
    /// Whether an equation holds, or nothing but rounding errors. Factors in single precision lose small right-hand sides altogether, and in
    /// graded systems errors of some equations hide those of others, which must not pass for that.
    bool may_be_noise(double residual, double size, double right_side, bool graded) const
    {
        return (!single_ && !graded) || right_side == 0 || residual <= exact_ * size;
    }

    /// Whether replaced pivots may have spoiled an equation that small ones can't excuse. They make rounding errors look as large as that.
    bool is_off(double residual, double size) const { return replaced_ && residual > 1e-4 * size; }

    /// Only then b may be no more than the rounding errors of its equations.
    static bool may_be_drowned(const Fit& fit, double little) { return left(fit) > little; }

    double rounding() const { return 1000 * (single_ ? 0x1p-24 : 0x1p-53); }

    /// How much smaller the residual must become, with something to spare.
    double missing(const Fit& fit) const { return 0.3 * std::min({exact_ / fit.backward, little_ / left(fit), 1.}); }

private:
    static double left(const Fit& fit) { return ratio(fit.residual, fit.right_side); }

    bool single_;
    double exact_, little_;
    bool replaced_;
};

/// Keeps the best solution of each column, in case that corrections lead away from it.
class Best {
public:
    Best(const Standard& standard, std::int64_t length, int columns)
        : standard_(standard), length_(length), x_(length * columns), fits_(columns, {infinity, infinity}) {}

    /// Before x is changed.
    void keep(const double* x, const Fit* fits)
    {
        for (std::size_t k = 0; k < fits_.size(); ++k) move_better(k, x, fits, x_.data(), fits_.data());
    }
    void restore(double* x, Fit* fits) const
    {
        for (std::size_t k = 0; k < fits_.size(); ++k) move_better(k, x_.data(), fits_.data(), x, fits);
    }
    /// Whether a column that was not right has come much closer.
    bool is_surpassed(const Fit* fits) const
    {
        for (std::size_t k = 0; k < fits_.size(); ++k)
            if (!standard_.holds(fits_[k]) && error(fits[k]) < error(fits_[k]) / 100) return true;
        return false;
    }

private:
    static constexpr double infinity = std::numeric_limits<double>::infinity();

    /// Growing solutions make the first factor smaller, equations that hold rounding errors alone leave it at 1.
    static double error(const Fit& fit) { return fit.backward * fit.residual; }

    void move_better(std::size_t k, const double* from, const Fit* theirs, double* to, Fit* ours) const
    {
        const bool right = standard_.holds(theirs[k]), other_right = standard_.holds(ours[k]);
        if (right == other_right ? !(error(theirs[k]) < error(ours[k])) : other_right) return;
        ours[k] = theirs[k];
        copy(length_, from + k * length_, to + k * length_);
    }

    const Standard& standard_;
    std::int64_t length_;
    Buffer<double> x_;
    std::vector<Fit> fits_;
};

/// ±0.5 to ±1. Equal ones could cancel out.
inline double random_error(std::uint32_t& random)
{
    random = random * 1664525 + 1013904223;
    return (random >> 31 ? 1 : -1) * (0.5 + (random & 0xffff) * 0x1p-17);
}

/// Whether no x is useless in units that make the entries of all equations comparable, however small an equation is.
bool are_useful_in_all(const Matrix& matrix, Product& product, const Standard& standard, bool transposed, const double* b, const double* x,
                       std::vector<Fit> fits);

/// Whether what is left of each b is little in such units. Where each equation holds, another factor finds no better x then: this one is only
/// so large that its rounding errors show beside b.
bool leave_little_in_all(const Matrix& matrix, Product& product, bool transposed, const double* b, const double* x, const std::vector<Fit>& fits);

/// Whether each x is a solution. fits: how well it fits; that of a factor with replaced pivots can't tell noise from errors.
bool are_solutions(const Matrix& matrix, Product& product, const Standard& standard, bool transposed, const double* b, const double* x,
                   std::vector<Fit>& fits);

/// Singular matrices can have factors without any tiny pivot. Solutions grow then until the largest equations hold nothing but rounding errors,
/// which excuse all others. Whether one that is plainly off leaves a part of b that stands out in units that make equations comparable.
bool leaves_part(const Matrix& matrix, Product& product, bool transposed, const double* b, const double* x);

/// Solutions of singular systems grow until rounding errors explain b, which stands out from the terms of no equation any more. Whether one has:
/// more than `little` of b is left, and b is at most `noise` beside these terms. It is certain with the numbers given here.
bool has_drowned(const Matrix& matrix, Product& product, std::vector<Fit> fits, const double* b, const double* x, double little = 1e-2,
                 double noise = 1e-13);

} // namespace vx
