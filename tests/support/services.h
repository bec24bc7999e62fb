#pragma once

#include <vector>

#include "support/script.h"

namespace vx::test {

/// Calls the routines on plain arrays and records with a matrix that the checkers accept, numbered from 1. Ends the process when one
/// of them breaks its promise.
void use_services(int n, const std::vector<int>& ia, const std::vector<int>& ja, const std::vector<double>& a, bool triangle, Script& script);

} // namespace vx::test
