#include "base/free_memory.h"

#include <algorithm>
#include <fstream>
#include <limits>
#include <string>

namespace vx {

namespace {

using std::filesystem::path;

constexpr double infinite = std::numeric_limits<double>::infinity();

/// The number after this word, or the first one of the file. `otherwise`: there is none.
double number_in(const path& file, const std::string& name, double otherwise)
{
    std::ifstream in(file);
    double number = otherwise;
    for (std::string word; !name.empty() && word != name;)
        if (!(in >> word)) return otherwise;
    return in >> number ? number : otherwise;
}

/// Where a version of control groups tells what.
struct Hierarchy {
    const char *folder, *limit, *used, *idle_files, *active_files;
};
constexpr Hierarchy first = {"sys/fs/cgroup/memory", "memory.limit_in_bytes", "memory.usage_in_bytes", "total_inactive_file", "total_active_file"};
constexpr Hierarchy second = {"sys/fs/cgroup", "memory.max", "memory.current", "inactive_file", "active_file"};

/// What the limits of a group and of those around it leave. The system gives up cached files before it ends a process.
double left_in(const path& root, const Hierarchy& h, path group)
{
    double least = infinite;
    for (;; group = group.parent_path()) {
        const path folder = root / h.folder / group, details = folder / "memory.stat";
        const double cached = number_in(details, h.idle_files, 0) + number_in(details, h.active_files, 0);
        least = std::min(least, number_in(folder / h.limit, "", infinite) - number_in(folder / h.used, "", 0) + cached);
        if (group.empty()) return std::max(least, 0.0);
    }
}

} // namespace

double available_memory(const path& root)
{
    double least = 1024 * number_in(root / "proc/meminfo", "MemAvailable:", infinite);
    std::ifstream groups(root / "proc/self/cgroup");
    for (std::string line; std::getline(groups, line);) {               // number:controllers:/group
        const std::size_t colon = line.find(':'), end = line.find(":/", colon);
        if (end == std::string::npos) continue;
        const std::string controllers = "," + line.substr(colon + 1, end - colon - 1) + ",";
        if (controllers == ",,") least = std::min(least, left_in(root, second, line.substr(end + 2)));
        if (controllers.find(",memory,") != std::string::npos) least = std::min(least, left_in(root, first, line.substr(end + 2)));
    }
    return least;
}

} // namespace vx
