#include "base/tasks.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <new>

#include "base/threads.h"

namespace vx {

bool has_memory_for_tasks()
{
    constexpr std::size_t smallest = 64, step = 16, sizes = 28, each = 4;   // a task takes some 300 bytes
    std::array<void*, sizes * each> blocks;                                 // when released, they stay with this thread
    for (std::size_t k = 0; k < blocks.size(); ++k) blocks[k] = std::malloc(smallest + k / each * step);
    const bool complete = std::ranges::find(blocks, nullptr) == blocks.end();
    std::ranges::for_each(blocks, std::free);
    return complete;
}

void keep_memory_for_tasks()
{
    keep_spare_memory();
    if (!has_memory_for_tasks()) throw std::bad_alloc();
}

} // namespace vx
