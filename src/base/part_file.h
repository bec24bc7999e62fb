#pragma once

#include <csignal>
#include <cstddef>
#include <cstdint>
#include <memory>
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

/// What is the working directory now, wherever other threads of the process take it later.
class WorkingFolder {
public:
    WorkingFolder();
    ~WorkingFolder();
    WorkingFolder(const WorkingFolder&) = delete;
    WorkingFolder& operator=(const WorkingFolder&) = delete;

    int descriptor() const { return descriptor_; }
    const std::string& path() const { return path_; }

private:
    int descriptor_;
    std::string path_;
};

/// While this object lives, nobody else has one for the same folder, in any process: files that belong together get their names together and
/// are found together. Whoever keeps it for a second is passed over.
class FolderTurn {
public:
    explicit FolderTurn(const WorkingFolder& folder);
    ~FolderTurn();
    FolderTurn(const FolderTurn&) = delete;
    FolderTurn& operator=(const FolderTurn&) = delete;

private:
    int descriptor_;
};

/// A file in the working directory that keeps part of a factor. It is written beside its name and replaces what stood there as
/// a whole: nobody sees half a file, and after a failure the old one is still there. What was written can be read back through
/// this object whatever happens to the name, the directory or other files of the same name; the file itself stays when the
/// object goes. When somebody else writes into the file itself, reading fails.
///
/// Failures of the system are thrown as Failure of the numerical class.
class PartFile {
public:
    enum class Open { anew, existing };         // existing: to read what somebody else has written

    explicit PartFile(std::string name, Open how = Open::anew,
                      std::shared_ptr<const WorkingFolder> folder = std::make_shared<WorkingFolder>());
    ~PartFile();
    PartFile(const PartFile&) = delete;
    PartFile& operator=(const PartFile&) = delete;

    void append(const void* data, std::size_t bytes);
    void write(std::size_t position, const void* data, std::size_t bytes);

    /// Fails when a directory has the name, which no file can replace. Files that belong together are all asked before the first
    /// is published.
    void check_name() const;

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
    void seal();
    [[noreturn]] void fail(const char* action) const;

    std::string name_, draft_;          // draft_: where it is until published
    std::shared_ptr<const WorkingFolder> folder_;       // until published
    const std::string path_;            // of the folder
    int descriptor_;                    // -1: at rest
    Identity identity_{};               // of a file that is published or at rest
    mutable std::mutex turn_;           // files at rest: one descriptor at a time
};

} // namespace vx
