#pragma once

#include <vector>

#include "solve/solve.h"
#include "solve/sweeps/sweep.h"

namespace vx {

/// What a solve does, in this order.
struct Passes {
    bool from_factor_order = false;     // b is the result of an earlier step
    bool forward = false;
    bool diagonal = false;              // D⁻¹, symmetric indefinite types only
    bool root = false;                  // D^-½
    bool backward = false;
    bool to_factor_order = false;       // another step will follow
    bool with_schur = false;            // the equations of the Schur block take part
};

/// Where the values of the caller's vectors belong in the factor, on one side of a solve.
struct VectorMap {
    const int* perm = nullptr;          // null: vectors in factor order
    const int* matched = nullptr;       // rows that stand for columns
    const double* scale = nullptr;      // by equation
    std::vector<int> place;             // partial solves: of an equation among the values of a column, -1: it has no part

    int equation(int position) const
    {
        const int column = perm ? perm[position] : position;
        return matched ? matched[column] : column;
    }
    int row(int equation) const { return place.empty() ? equation : place[equation]; }
};

/// Everything about a solve that does not depend on the right-hand sides. Refers to its analysis and factor.
struct SolveRequest {
    /// Throws Failure for steps that the factor does not have.
    SolveRequest(const Analysis& analysis, const Factor& factor, const SolveOptions& options);

    const Analysis& analysis;
    const Factor& factor;
    Passes passes;
    Triangles triangles;
    VectorMap in, out;
    std::size_t length;         // of a column of b and x
    int lowest = 0;             // supernodes before this one have no part
    int schur;                  // the first supernode of the Schur block
};

} // namespace vx
