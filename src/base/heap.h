#pragma once

namespace vx {

/// Makes malloc() ready for what the analysis of such a matrix takes. Without it the first call in a process spends most of its time on
/// getting that page by page, and large blocks again and again.
void prepare_heap(int equations, int entries);

/// Gives the system what the C library keeps of released memory. That takes some milliseconds.
void release_spare_heap();

} // namespace vx
