#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "solve/equations.h"

namespace vx {

/// What a singular matrix doesn't notice in x: vectors of which it makes next to nothing, as far as a factor tells. Solutions without them are as short as
/// possible.
class NullSpace {
public:
    /// That of the system's matrix, found when a solve needs it and kept with the factor. Takes as long as some solves, and more for dozens of vectors.
    static std::shared_ptr<const NullSpace> of(const System& system, Equations& equations);

    bool is_empty() const { return vectors_.empty(); }

    /// Leaves the rest of x, which is perpendicular to all vectors.
    void leave_out(int columns, double* x) const;

private:
    NullSpace(const System& system, Equations& equations);

    std::int64_t find(const System& system, Equations& equations, std::int64_t count);
    void make_orthonormal();
    void leave_out_of(std::vector<double>& v) const;

    std::vector<double> unit_;                          // by number of x: these make unknowns comparable
    std::vector<std::vector<double>> vectors_;          // orthonormal, in these units. Complex numbers count as two real ones
};

/// Whether b contradicts the equations, as a combination of these shows of which no unknowns are left, but a part of b. residual: what some x leaves of b.
/// False also where the factor is no help in finding it. longest: the size of solutions that may be there, in units that make unknowns comparable.
bool contradicts(const System& system, const std::vector<double>& residual, const double* b, double longest);

} // namespace vx
