#pragma once

#include <filesystem>

namespace vx {

/// Bytes that this process may still take without harm: what the system has, or what the limits of its control groups leave, as containers have
/// them. Infinity where nobody tells. root: the folder that holds proc/ and sys/.
double available_memory(const std::filesystem::path& root = "/");

} // namespace vx
