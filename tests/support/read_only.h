/*
 * Copies values into pages of their own and then withdraws the right to write, so a routine that
 * writes to its input stops at that very instruction.
 */
#pragma once

#include <sys/mman.h>

#include <cstring>
#include <vector>

namespace vx::test {

/// Values in pages that cannot be written.
template <class T> class ReadOnly {
public:
    explicit ReadOnly(const std::vector<T>& values) : bytes_(values.size() * sizeof(T))
    {
        memory_ = mmap(nullptr, bytes_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        std::memcpy(memory_, values.data(), bytes_);
        // Only after the copy, which itself needs writable pages.
        mprotect(memory_, bytes_, PROT_READ);
    }
    ~ReadOnly() { munmap(memory_, bytes_); }
    ReadOnly(const ReadOnly&) = delete;
    T* data() const { return static_cast<T*>(memory_); }

private:
    std::size_t bytes_;
    void* memory_;
};

} // namespace vx::test
