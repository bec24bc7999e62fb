#pragma once

#include <unistd.h>

#include <filesystem>
#include <string>

namespace vx::test {

/// The process works in a folder of its own while this lives; the files that it leaves there go with it.
class Folder {
public:
    Folder()
        : old_(std::filesystem::current_path()),
          own_(std::filesystem::temp_directory_path() / ("vextral_test." + std::to_string(getpid())))
    {
        std::filesystem::create_directory(own_);
        std::filesystem::current_path(own_);
    }
    ~Folder()
    {
        std::filesystem::current_path(old_);
        std::filesystem::remove_all(own_);
    }
    const std::filesystem::path& path() const { return own_; }

    Folder(const Folder&) = delete;
    Folder& operator=(const Folder&) = delete;

private:
    std::filesystem::path old_, own_;
};

} // namespace vx::test
