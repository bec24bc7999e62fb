#pragma once

#include <memory>
#include <vector>

#include "solve/equations.h"

namespace vx {

/// What a singular matrix doesn't notice in x, where its orthogonal factor lacks columns. Solutions without it are as short as possible, in units that make unknowns comparable.
class NullSpace {
public:
    /// Found when a solve needs it, and kept with the factor.
    static std::shared_ptr<const NullSpace> of(const System& system, Equations& equations);

    void leave_out(int columns, double* x) const;

private:
    NullSpace(const System& system, Equations& equations);

    void leave_out_of(std::vector<double>& v) const;

    std::vector<double> unit_;                          // by number of x
    std::vector<std::vector<double>> vectors_;          // orthonormal, in these units. Complex numbers count as two real ones
};

} // namespace vx
