// Whatever callers do with a handle: right answers or an honest error.

#include <gtest/gtest.h>

#include <cstdlib>
#include <random>

#include "support/folder.h"
#include "support/sequences.h"

namespace vx::test {
namespace {

int setting(const char* name, int usual)
{
    const char* text = std::getenv(name);
    return text ? std::atoi(text) : usual;
}

/// For longer searches: FIRST=10001 COUNT=1000000 THREADS=3 SECONDS=3600 build/release/tests/sequences_test
TEST(Sequences, HaveRightAnswers)
{
    const Folder folder;                                    // some leave files
    const int first = setting("FIRST", 1), count = setting("COUNT", 10000), threads = setting("THREADS", 0);
    const std::time_t end = std::time(nullptr) + setting("SECONDS", 600);
    for (int seed = first; seed < first + count && std::time(nullptr) < end; ++seed) {
        std::mt19937 random(seed);
        std::vector<std::uint8_t> script(400);
        for (auto& byte : script) byte = std::uint8_t(random());
        EXPECT_EQ(find_wrong_sequence(script.data(), script.size(), threads > 0 ? threads : seed % 16 ? 1 : 3, first > 1), "") << "seed " << seed;
    }
}

} // namespace
} // namespace vx::test
