#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace vx::test {

/// Solves a random system of up to 200 equations with a random combination of parameters, both chosen by the bytes, and compares
/// whatever the library returns with what is known. Returns the calls and what was wrong with them; empty: every answer was right.
std::string find_wrong_answer(const std::uint8_t* bytes, std::size_t size);

} // namespace vx::test
