#pragma once

#include <memory>
#include <vector>

#include "solve/equations.h"

namespace vx {

/// What makes a factor with a few replaced pivots exact. Each of them changed one entry of the matrix and nothing else: the factor is that of M = A + Σ d·u·vᵀ, where u picks an
/// equation and v an unknown. With Z = M⁻¹·U, solved for once, A⁻¹ = M⁻¹ + Z·C⁻¹·Vᵀ·M⁻¹ for a small matrix C (J. Sherman, W. J. Morrison, 1950; M. A. Woodbury, 1950).
class ReplacedPivots {
public:
    /// Found when a solve needs it, and kept with the factor. Null: there are none, or so many that another factor takes less time.
    static std::shared_ptr<const ReplacedPivots> of(const System& system, Equations& equations);

    /// x := op(A)⁻¹·b for solutions x of the factor. If the matrix is singular, some unknowns are 0, and their equations get what b has too much.
    void make_good(int columns, double* x) const;

    /// Whether the matrix is singular, but for rounding errors.
    bool is_singular() const { return !null_.empty(); }
    /// Whether b contradicts the equations of the transposed system: a null vector is a combination of these that has no unknowns left, but a part of b.
    bool contradicts(const double* b, bool is_hermitian) const;
    /// Whether x may be far off though it fits.
    bool is_nearly_singular() const { return is_nearly_singular_ && !is_singular(); }

private:
    ReplacedPivots(const System& system, Equations& equations);

    void factorize();
    bool is_null(const System& system, Equations& equations, std::vector<double>& v);
    std::vector<double> null_vector() const;
    void add_combination(std::vector<double> t, double* x) const;

    int parts_;                                 // numbers in a value
    std::int64_t length_;
    bool is_complete_ = true, is_nearly_singular_ = false;
    std::vector<std::int64_t> unknown_;         // by column of Z, as a number of x
    std::vector<double> root_;                  // of |d|
    std::vector<double> z_;
    std::vector<double> c_, lu_;                // C, and L·U = C with complete pivoting
    std::vector<int> row_pivot_, column_pivot_;
    std::vector<std::vector<double>> null_;     // vectors of which the matrix makes nothing
};

} // namespace vx
