#pragma once

#include <vector>

#include "solve/reflections/orthogonal_fronts.h"

namespace vx {

/// x := op(A)⁻¹·x with the fronts of A = Q·R. sizes: those that they were made with.
template <class T>
void solve(const OrthogonalStructure& structure, const std::vector<Front<T>>& fronts, const Sizes& sizes, bool transposed, Block<T> x);

/// ‖R⁻¹‖ without missing columns, from below.
template <class T> double inverse_norm(const OrthogonalStructure& structure, const std::vector<Front<T>>& fronts);

} // namespace vx
