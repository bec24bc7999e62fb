#include "base/heap.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstdint>

#include "base/buffer.h"
#include "base/owned.h"

namespace vx {

namespace {

constexpr std::size_t huge_page = std::size_t(2) << 20;

/// What the heap of this thread was made ready for. It stays so until the C library gives memory back.
thread_local std::size_t ready = 0;

using Trim = int (*)(std::size_t);

/// malloc_trim(), or null where malloc() isn't that of the C library: programs may bring one of their own. The heap of the library then serves
/// nobody, and crashes where several threads are the first to call it.
Trim trim_of_heap()
{
    static const Trim trim = [] {
        void* const found = dlsym(RTLD_DEFAULT, "malloc_trim");
        Dl_info own, used;
        const bool fits = found && dladdr(found, &own) && dladdr(reinterpret_cast<void*>(&std::malloc), &used) && own.dli_fbase == used.dli_fbase;
        return fits ? reinterpret_cast<Trim>(found) : nullptr;
    }();
    return trim;
}

void* next(void* memory, std::size_t unit)
{
    return reinterpret_cast<void*>((reinterpret_cast<std::uintptr_t>(memory) + unit - 1) / unit * unit);
}

/// A block that the C library takes from its heap. It maps those that are larger than all that were released before, so one is released first.
Owned<char> block_of_heap(std::size_t bytes)
{
    Owned<char> block(static_cast<char*>(std::malloc(bytes)));
    asm volatile("" : : "r"(block.get()) : "memory");       // or the compiler leaves it out
    block.reset();
    return Owned<char>(static_cast<char*>(std::malloc(bytes)));
}

/// The heap hands out its lowest addresses first. Those of the block before its first huge page stay taken as long as the thread
/// lives, and nobody touches them: what comes next begins in that page, whose single fault takes less time than those of forty small
/// ones.
void begin_with_huge_page(Owned<char>& block)
{
    thread_local Owned<char> before;
    if (before) return;
    const std::size_t size = static_cast<char*>(next(block.get(), huge_page)) - block.get();
    // And what the C library writes behind it.
    char* const rest = static_cast<char*>(std::realloc(block.get(), size + sizeof(std::size_t)));
    if (!rest) return;
    static_cast<void>(block.release());
    before.reset(rest);
}

} // namespace

void prepare_heap(int equations, int entries)
{
    constexpr std::size_t least_bytes = huge_page / 4;      // bench/solve without -r shows: less comes as quickly page by page
    constexpr std::size_t most_bytes = std::size_t(24) << 20; // the C library always maps blocks from 32 MB on
    const std::size_t bytes = std::min(160 * std::size_t(equations) + 32 * std::size_t(entries), most_bytes);
    if (bytes < least_bytes || bytes <= ready || !trim_of_heap()) return;
    ready = bytes;
    const std::size_t size = bytes + 2 * huge_page;         // so that a whole huge page lies in it
    Owned<char> block = block_of_heap(size);
    if (!block) return;
    // The heap keeps twice the size of that block when it is released, but no more.
    const Owned<char> another(bytes == most_bytes ? static_cast<char*>(std::malloc(size - huge_page)) : nullptr);
    if (another) prefer_huge_pages(another.get(), size - huge_page);
    prefer_huge_pages(block.get(), size);
    const std::size_t vectors = 80 * std::size_t(equations);       // that the analysis holds at the same time
    void* const first = next(block.get(), huge_page);
    begin_with_huge_page(block);
    touch_together(first, std::min(bytes, vectors));
}

void release_spare_heap()
{
    if (!trim_of_heap()) return;
    ready = 0;
    trim_of_heap()(0);
}

} // namespace vx
