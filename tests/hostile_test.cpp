// Callers that make mistakes: no argument, no matrix and no lack of memory may take their process down.

#include <gtest/gtest.h>

#include <random>

#include "support/folder.h"
#include "support/hostile.h"

using namespace vx::test;

TEST(HostileCaller, NoScriptOfCallsCrashes)
{
    const Folder folder;
    std::mt19937 random(20);
    int well = 0;
    for (int run = 0; run < 5000; ++run) {
        std::vector<std::uint8_t> script(200 + random() % 2000);
        for (auto& byte : script) byte = std::uint8_t(random());
        well += run_script(script.data(), script.size());
    }
    EXPECT_GT(well, 5000) << "the scripts should also hold calls that work";
}
