#pragma once

#include <cstddef>

namespace vx {

/// Makes malloc() ready for blocks of so many bytes together. Without it the first call in a process spends most of its time on getting
/// them page by page, and those of large blocks again and again.
void prepare_heap(std::size_t bytes);

} // namespace vx
