#pragma once

#include <cstdlib>
#include <filesystem>
#include <stdexcept>
#include <string>

namespace vx::test {

/// The process works in a folder of its own while this lives; the files that it leaves there go with it.
class Folder {
public:
    Folder() : old_(std::filesystem::current_path())
    {
        std::string name = std::filesystem::temp_directory_path() / "vextral_test.XXXXXX";
        if (!mkdtemp(name.data())) throw std::runtime_error("no folder for a test");       // a new one: ended tests may have left theirs
        own_ = name;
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
