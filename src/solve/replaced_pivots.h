#pragma once

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "solve/equations.h"

namespace vx {

/// Where a factor differs from its matrix, and by how much.
struct Replaced {
    int equation, unknown;
    Complex more;
    double given;       // the modulus of the pivot that was replaced, as the factor has it
};

/// As many as pivots were replaced, unless it isn't known where.
std::vector<Replaced> replaced_in(const Analysis& a, const Factor& factor);

/// What makes a factor with a few replaced pivots exact. Each of them changed one entry of the matrix and nothing else: the factor is that of M = A + Σ d·u·vᵀ, where u picks an
/// equation and v an unknown. With Z = M⁻¹·U, solved for once, A⁻¹ = M⁻¹ + Z·C⁻¹·Vᵀ·M⁻¹ for a small matrix C (J. Sherman, W. J. Morrison, 1950; M. A. Woodbury, 1950).
///
/// A is singular where C is. Such directions are left out of C: a solution of the other equations has 0 in the place of the pivot, and its own equation tells how much of the
/// direction is wanted, if the matrix makes anything of it.
class ReplacedPivots {
public:
    static constexpr int most = 50;     // replaced pivots: with more, another factor takes less time

    /// Found when a solve needs it, and kept with the factor. Null: there are none, too many, or such as change other entries.
    static std::shared_ptr<const ReplacedPivots> of(const System& system);

    /// x := op(A)⁻¹·b for solutions x of the factor. If A is singular, free unknowns are 0, and what b has too much stays in their equations.
    /// wants_all: also in directions that rounding errors of other entries could make null vectors.
    void make_good(bool wants_all, int columns, double* x) const;

    /// Whether the matrix is singular, but for rounding errors of its entries.
    bool is_singular() const { return has(Weak::null); }
    /// Whether x may lack what only rounding errors of other entries could hide.
    bool hides_some() const { return has(Weak::hidden); }

    /// The negative eigenvalues of a real symmetric matrix, less those of the factor's product. Eigenvalues of 0 have the sign that their pivot got.
    int more_negative() const;

    /// Whether b contradicts the equations of the transposed system: a null vector is a combination of these that has no unknowns left, but a part of b.
    /// sizes, largest: how much the terms of each equation add up to, and its largest entry.
    bool contradicts(const double* b, const std::vector<double>& sizes, const std::vector<double>& largest, bool is_hermitian) const;

private:
    /// Where a pivot was replaced, as numbers of b and x. root: of |d|, in units of the equation and of the unknown.
    struct Place { std::int64_t equation, unknown; double equation_root, unknown_root; bool is_negative; };

    /// A direction of which the matrix makes next to nothing.
    struct Weak {
        std::vector<double> vector;             // a null vector, or what x gets of this direction for each part of what its place adds to the equation
        int place;                              // whose equation is left out of C. There, an unknown of the direction is 0 instead
        std::int64_t unknown;                   // that of the pivot
        Complex replaced;                       // and what the factor has too much of it
        enum { null, hidden, weak } kind;       // hidden: rounding errors of other entries could make it a null vector
    };

    explicit ReplacedPivots(const System& system);

    bool has(int kind) const { return std::ranges::any_of(weak_, [=](const Weak& weak) { return weak.kind == kind; }); }
    Complex value(const double* x) const { return {x[0], parts_ == 2 ? x[1] : 0}; }
    void find_weak(const System& system, Block<double> d);
    std::pair<int, int> find_largest(bool is_alike) const;
    void free_largest(Complex turn, Weak& weak);
    void invert(Block<const double> d);
    void look_at(const System& system, Equations& equations, Weak& weak);
    void add(int count, const double* z, const double* t, double* x) const;

    const int parts_;                           // numbers in a value
    const std::int64_t length_;                 // and in x
    std::vector<Place> places_;
    std::vector<double> z_;                     // a column for each part of a place
    std::vector<double> inverse_;               // C⁻¹
    std::vector<Weak> weak_;
    Sizes sizes_;                               // make equations and unknowns comparable, where there are weak directions
};

/// The same system, with what makes up for replaced pivots if that is known.
System made_good(System system);

/// The system of the transposed matrix, where nothing makes up for replaced pivots yet.
System transposed(System system);

} // namespace vx
