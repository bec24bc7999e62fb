#pragma once

#include "sparse/product.h"

namespace vx {

// When x is a solution of A·x = b. With the residual r = b - A·x and the sizes s = |b| + |A|·|x| of what the equations add up:
//
// 1. Every equation holds to ten digits: |r| ≤ 1e-10·s.
// 2. x is no heap of rounding errors: what these make of the largest s is small beside b, or a known solution shows that x has digits all the same.
// 3. x is as right as a known solution was once it fitted so well. Where pivots were replaced, equations may hold long before x is right: in a closed mould
//    full of rubber, only its tiny compressibility tells the mean pressure.
//
// The known solution is about as large as x, and found by the same means. Nobody needs one where nothing but rounding errors is left of r.

/// How well x fits.
struct Quality {
    double backward = std::numeric_limits<double>::infinity();      // the largest |r| / s of an equation; infinite where x is no solution at all
    Fit given, fitted;              // the largest |r|, |b| and s, in the caller's units and in units that make equations comparable

    /// Whether the terms of the equations are much larger than b, as those of singular systems may be without need.
    bool is_long() const { return fitted.terms > 1e4 * fitted.right_side; }

};

/// What is known of the factor that x comes from.
struct Proof {
    double equations = 1e-10;       // equations have to hold so well: to three digits in single precision
    double rounding = 1e-13;        // x needs no known solution when it fits so well
    bool is_doubtful = false;       // pivots were replaced, as callers hear: the matrix may be nearly singular
    bool is_stable = false;         // it has no pivots, so nothing but rounding errors is left of the largest equations

    bool has_known = false;         // a known solution was asked for:
    double fit = 0;                 // how well it fitted once it was right
    double error = 1;               // what was wrong with it in the end, in relation to its unknowns
    bool is_singular = false;       // that was a null vector of the matrix
};

enum class Verdict {
    accepted,
    digits_missing,     // the equations hold, but x may be wrong or could be better: this is the answer if nothing else helps
    singular,           // b as a whole is met, though not each equation. Nearly singular matrices let nobody have more
    wrong,
    contradiction       // no x meets b: some combination of equations has no unknowns left, but a part of b
};

/// How far the equations are from where they should be: at most 1 when nothing is left to correct.
double distance(const Quality& x, const Proof& proof);

Verdict judge(const Quality& x, const Proof& proof);

/// Whether only a known solution can tell.
bool needs_known(const Quality& x, const Proof& proof);

/// Whether the residual is small beside b, and what rounding makes of the terms. With b = 0 there is nothing to lose.
bool is_small_beside_b(const Fit& fit);

} // namespace vx
