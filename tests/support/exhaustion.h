#pragma once

#include <cstdlib>

#include <sys/resource.h>

namespace vx::test {

/// From now on the process gets no memory any more, and what it had is taken, but for pieces below so many bytes.
inline void use_up_memory(std::size_t least = 16)
{
    const rlimit none{0, 0};
    setrlimit(RLIMIT_AS, &none);
    void* volatile taken;
    for (std::size_t size = 1 << 20; size >= least; size /= 2)
        do taken = std::malloc(size);
        while (taken);
}

} // namespace vx::test
