#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace vx::test {

/// Makes up a sequence of legal calls with small matrices of one type, and compares all answers with dense algebra. The bytes choose what happens. Returns
/// the shortest sequence with a wrong answer that it finds, and what was wrong; empty: every answer was right. by_clock: also with parameters that let
/// time decide, so that the next run may go another way.
std::string find_wrong_sequence(const std::uint8_t* bytes, std::size_t size, int threads, bool by_clock = false);

} // namespace vx::test
