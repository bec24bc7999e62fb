#pragma once

#include <cstddef>
#include <cstdint>

namespace vx::test {

/// Takes the bytes as a script of calls to the library with sensible, odd and wrong arguments on one or two handles. Arrays
/// have the lengths that the documentation asks for, whatever they hold. Returns how many calls said that they went well.
/// Whatever the bytes are, this must come back: the test is that nothing crashes, leaks or writes where it may not.
int run_script(const std::uint8_t* bytes, std::size_t size);

} // namespace vx::test
