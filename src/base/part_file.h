#pragma once

#include <cstddef>
#include <string>

namespace vx {

/// A file in the working directory that keeps part of a factor. It is written beside its name and replaces what stood there as
/// a whole: nobody sees half a file, and after a failure the old one is still there. What was written can be read back through
/// this object whatever happens to the name, the directory or other files of the same name; the file itself stays when the
/// object goes.
///
/// Failures of the system are thrown as Failure of the numerical class.
class PartFile {
public:
    explicit PartFile(std::string name);
    ~PartFile();
    PartFile(const PartFile&) = delete;
    PartFile& operator=(const PartFile&) = delete;

    void append(const void* data, std::size_t bytes);

    /// Gives the file its name. Without this it disappears with the object.
    void publish();

    void read(std::size_t position, void* data, std::size_t bytes) const;

private:
    [[noreturn]] void fail(const char* action) const;

    std::string name_, draft_;          // draft_: where it is until published
    int descriptor_;
};

} // namespace vx
