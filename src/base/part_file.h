#pragma once

#include <csignal>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>

namespace vx {

/// While this object lives, the current thread gets an error, EFBIG, when it writes beyond the limit of the process for files (ulimit -f),
/// instead of a signal that would end the process.
class BearsFileLimit {
public:
    BearsFileLimit();
    ~BearsFileLimit();
    BearsFileLimit(const BearsFileLimit&) = delete;
    BearsFileLimit& operator=(const BearsFileLimit&) = delete;

private:
    sigset_t before_;
    bool waiting_;          // a signal of somebody else
};

/// A file in the working directory that keeps part of a factor. It is written beside its name and replaces what stood there as
/// a whole: nobody sees half a file, and after a failure the old one is still there. What was written can be read back through
/// this object whatever happens to the name, the directory or other files of the same name; the file itself stays when the
/// object goes.
///
/// Failures of the system are thrown as Failure of the numerical class.
class PartFile {
public:
    enum class Open { anew, existing };         // existing: to read what somebody else has written

    explicit PartFile(std::string name, Open how = Open::anew);
    ~PartFile();
    PartFile(const PartFile&) = delete;
    PartFile& operator=(const PartFile&) = delete;

    void append(const void* data, std::size_t bytes);
    void write(std::size_t position, const void* data, std::size_t bytes);

    /// Gives the file its name. Without this it disappears with the object.
    void publish();

    void read(std::size_t position, void* data, std::size_t bytes) const;

    /// Gives the descriptor back, for when the process runs out of them. From now on the file is found by its name, but only as long as
    /// that leads to the same file.
    void rest();

private:
    struct Identity {
        std::uint64_t device, file;
        std::int64_t size, seconds, nanoseconds;
        bool operator==(const Identity&) const = default;
    };

    static Identity identity(int descriptor);
    [[noreturn]] void fail(const char* action) const;

    std::string name_, draft_;          // draft_: where it is until published
    int descriptor_;                    // -1: at rest
    std::string folder_;                // the rest is about files at rest
    Identity identity_{};
    mutable std::mutex turn_;           // one descriptor at a time
};

} // namespace vx
