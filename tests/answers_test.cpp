// Whatever the parameters are: a right answer or an honest error.

#include <gtest/gtest.h>

#include <random>

#include "support/answers.h"
#include "support/folder.h"

namespace vx::test {
namespace {

TEST(Answers, AreRightForEveryCombinationOfParameters)
{
    const Folder folder;                                    // some leave files
    std::mt19937 random(1);
    for (int run = 0; run < 8000; ++run) {
        std::vector<std::uint8_t> script(120);
        for (auto& byte : script) byte = std::uint8_t(random());
        ASSERT_EQ(find_wrong_answer(script.data(), script.size()), "") << "run " << run;
    }
}

} // namespace
} // namespace vx::test
