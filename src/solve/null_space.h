#pragma once

#include <memory>
#include <vector>

#include "solve/equations.h"

namespace vx {

/// What a singular matrix doesn't notice in x: all of it where its orthogonal factor lacks columns, so that solutions can be as short as possible, in units that make unknowns
/// comparable. Else a random part of it, which tells contradictions.
class NullSpace {
public:
    /// Found when a solve needs it, and kept with the factor.
    static std::shared_ptr<const NullSpace> of(const System& system, Equations& equations);

    void leave_out(int columns, double* x) const;

    /// Whether b contradicts these equations, those of the transposed system.
    bool contradicts(const double* b, Equations& equations, bool is_hermitian) const;

private:
    NullSpace(const System& system, Equations& equations);

    bool is_exact(Equations& equations, std::vector<double>& v) const;
    void leave_out_of(std::vector<double>& v) const;

    std::vector<double> unit_;                          // by number of x
    std::vector<std::vector<double>> vectors_;          // orthonormal, in these units. Complex numbers count as two real ones
};

} // namespace vx
