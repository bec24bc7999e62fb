#include "base/free_memory.h"

#include <gtest/gtest.h>

#include <fstream>
#include <limits>
#include <map>

#include "support/folder.h"

using vx::available_memory;

TEST(FreeMemory, IsWhatTheSystemHasOrControlGroupsLeave)
{
    using Files = std::map<std::string, std::string>;
    constexpr double gigabyte = 1 << 30;
    const std::string four = "MemTotal: 9000000 kB\nMemFree: 100 kB\nMemAvailable: 4194304 kB\n", first = "sys/fs/cgroup/memory/", second = "sys/fs/cgroup/";
    const struct {
        const char* name;
        Files files;
        double gigabytes;
    } cases[] = {
        {"nobody tells", {}, std::numeric_limits<double>::infinity()},
        {"no groups", {{"proc/meminfo", four}}, 4},
        {"no limit", {{"proc/meminfo", four}, {"proc/self/cgroup", "0::/a\n"}, {second + "a/memory.max", "max\n"}, {second + "a/memory.current", "99\n"}}, 4},
        {"a limit, and files in memory that are given up",
         {{"proc/meminfo", four},
          {"proc/self/cgroup", "0::/a/b\n"},
          {second + "a/b/memory.max", "3221225472\n"},
          {second + "a/b/memory.current", "2147483648\n"},
          {second + "a/b/memory.stat", "anon 5\ninactive_file 536870912\nactive_file 536870912\n"}},
         2},
        {"a limit further up",
         {{"proc/meminfo", four},
          {"proc/self/cgroup", "0::/a/b\n"},
          {second + "a/b/memory.max", "max\n"},
          {second + "a/memory.max", "2147483648\n"},
          {second + "a/memory.current", "1073741824\n"}},
         1},
        {"nothing left", {{"proc/self/cgroup", "0::/\n"}, {second + "memory.max", "5\n"}, {second + "memory.current", "7\n"}}, 0},
        {"the first version, in a container that sees its own group at the root",
         {{"proc/meminfo", four},
          {"proc/self/cgroup", "9:cpu,cpuacct:/\n4:memory:/far/away\n0::/\n"},
          {first + "memory.limit_in_bytes", "2147483648\n"},
          {first + "memory.usage_in_bytes", "1610612736\n"},
          {first + "memory.stat", "inactive_file 1\ntotal_inactive_file 536870912\n"}},
         1},
        {"the first version without a limit",
         {{"proc/meminfo", four}, {"proc/self/cgroup", "4:memory:/\n"}, {first + "memory.limit_in_bytes", "9223372036854771712\n"}},
         4},
    };
    for (const auto& [name, files, gigabytes] : cases) {
        const vx::test::Folder root;
        for (const auto& [file, text] : files) {
            std::filesystem::create_directories((root.path() / file).parent_path());
            std::ofstream(root.path() / file) << text;
        }
        EXPECT_EQ(available_memory(root.path()), gigabytes * gigabyte) << name;
    }
    EXPECT_GT(available_memory(), 0);
}
