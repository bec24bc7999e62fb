#include "base/buffer.h"

#include <sys/mman.h>

#include "base/error.h"

namespace vx {

void* allocate_aligned(std::size_t bytes)
{
    constexpr std::size_t huge_page = std::size_t(2) << 20;
    const std::size_t alignment = bytes >= 4 * huge_page ? huge_page : 64;
    const std::size_t rounded = (bytes + alignment - 1) / alignment * alignment;
    void* memory = std::aligned_alloc(alignment, rounded);
    if (!memory) throw OutOfMemory(bytes);
    if (alignment == huge_page) madvise(memory, rounded, MADV_HUGEPAGE);    // advice only: a refusal changes nothing
    return memory;
}

} // namespace vx
