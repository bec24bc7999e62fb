#pragma once

namespace vx {

/// Whether there is memory for a few tasks, which stays with this thread.
bool has_memory_for_tasks();

/// Like keep_spare_memory(), right before a thread makes a few tasks while others may take whatever memory there is.
void keep_memory_for_tasks();

} // namespace vx
