// The programs with tests work in folders of their own, so that nothing stays where they were called.

#include <gtest/gtest.h>

#include "support/folder.h"

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    const vx::test::Folder folder;
    setenv("TMPDIR", folder.path().c_str(), 1);         // also for what processes leave that are meant to die
    return RUN_ALL_TESTS();
}
