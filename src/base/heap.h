#pragma once

#include <cstddef>

namespace vx {

/// Makes malloc() ready for blocks of so many bytes together. Without it the first call in a process spends most of its time on getting
/// them page by page, and those of large blocks again and again.
void prepare_heap(std::size_t bytes);

/// Gives the system what the C library keeps of released memory. That takes some milliseconds.
void release_spare_heap();

} // namespace vx
