#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>

namespace vx::test {

/// Choices that a test or a fuzzer has made beforehand, a byte each; zeros when they are used up.
class Script {
public:
    Script(const std::uint8_t* bytes, std::size_t size) : at_(bytes), end_(bytes + size) {}

    bool done() const { return at_ == end_; }
    int byte() { return done() ? 0 : *at_++; }
    int below(int count) { return byte() % count; }
    bool rarely() { return byte() < 8; }
    template <class T> T one_of(std::initializer_list<T> choices) { return choices.begin()[below(int(choices.size()))]; }

private:
    const std::uint8_t* at_;
    const std::uint8_t* end_;
};

} // namespace vx::test
