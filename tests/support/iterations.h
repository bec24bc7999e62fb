#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace vx::test {

/// Sets up a preconditioner of any class with odd parameters for a small matrix and solves with any method; the same object may then
/// go on with other matrices. The bytes choose all of it. Returns what was wrong; empty: every residual was as small as the solver said.
/// Adds the systems that were solved to `solved`.
std::string find_wrong_iteration(const std::uint8_t* bytes, std::size_t size, int& solved);

} // namespace vx::test
