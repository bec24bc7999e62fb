#pragma once

#include <span>
#include <vector>

#include "order/groups.h"
#include "sparse/rows.h"

namespace vx {

/// Diagonal entries up to this modulus are none: rounding errors of constraints.
constexpr double largest_missing_diagonal = 1e-8;

/// Pivots of a symmetric matrix from a matching of its equations: the cycles of the matching fall into pairs, whose equations
/// then have a large entry in common, and single ones. Two equations that both have a diagonal entry of their own stay single.
/// Returns for each equation its partner or itself.
std::vector<int> find_pairs(const Matrix& matrix, std::span<const int> matched_row);

/// The rows of a general matrix that was matched as a symmetric one: those of pairs change places, and all others stay. Where an odd cycle leaves an equation over that has no
/// diagonal entry, all rows of the cycle move instead, and make no pairs.
std::vector<int> exchange_rows(const Matrix& matrix, std::span<const int> matched_row, std::vector<int>& partner);

/// Pairs from the pattern alone, for saddle point problems with nearly as many constraints as variables, as models of controlled
/// diffusion have them. There a variable that is eliminated without its constraint nearly always leaves a useless pivot. Empty: no such problem.
std::vector<int> pair_constraints(const Rows& rows);

/// The pairs of find_pairs() from the matching alone, pivot by pivot: cycle by cycle, and at the end what odd cycles of three and more leave over.
Groups pivots_of(std::span<const int> matched_row);

/// The upper triangle `rows`, enlarged so that both equations of every 2×2 pivot have the same neighbours.
Pattern pad_pairs(const Rows& rows, const std::vector<int>& partner);

} // namespace vx
