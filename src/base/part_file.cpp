#include "base/part_file.h"

#include <atomic>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <thread>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/error.h"

namespace vx {

namespace {

/// Calls system(part of the data, bytes, position), which may do less than asked for, until all is done. False: it failed.
template <class Byte, class System> bool transfer(Byte* data, std::size_t bytes, std::size_t position, System&& system)
{
    while (bytes > 0) {
        const ssize_t done = system(data, bytes, off_t(position));
        if (done < 0 && errno == EINTR) continue;
        if (done == 0) errno = EIO;
        if (done <= 0) return false;
        data += done;
        bytes -= done;
        position += done;
    }
    return true;
}

} // namespace

BearsFileLimit::BearsFileLimit()
{
    sigset_t waiting, one;
    sigpending(&waiting);
    waiting_ = sigismember(&waiting, SIGXFSZ);
    sigemptyset(&one);
    sigaddset(&one, SIGXFSZ);
    pthread_sigmask(SIG_BLOCK, &one, &before_);
}

BearsFileLimit::~BearsFileLimit()
{
    const int reason = errno;
    sigset_t one;
    sigemptyset(&one);
    sigaddset(&one, SIGXFSZ);
    const timespec at_once{};
    while (!waiting_ && sigtimedwait(&one, nullptr, &at_once) < 0 && errno == EINTR) {}
    pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    errno = reason;
}

WorkingFolder::WorkingFolder() : descriptor_(open(".", O_PATH | O_DIRECTORY | O_CLOEXEC))
{
    const int reason = errno;
    if (descriptor_ < 0)
        throw Failure(ErrorClass::numerical, reason, std::string("cannot open the working directory: ") + std::strerror(reason));
    std::error_code gone;
    path_ = std::filesystem::current_path(gone).string();
}

WorkingFolder::~WorkingFolder() { close(descriptor_); }

FolderTurn::FolderTurn(const WorkingFolder& folder) : descriptor_(openat(folder.descriptor(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC))
{
    for (int wait = 0; descriptor_ >= 0 && wait < 1000 && flock(descriptor_, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK; ++wait)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

FolderTurn::~FolderTurn()
{
    if (descriptor_ >= 0) close(descriptor_);
}

PartFile::PartFile(std::string name, Open how, std::shared_ptr<const WorkingFolder> folder)
    : name_(std::move(name)), folder_(std::move(folder)), path_(folder_->path())
{
    if (how == Open::existing) {
        descriptor_ = openat(folder_->descriptor(), name_.c_str(), O_RDONLY | O_CLOEXEC);
        if (descriptor_ < 0) fail("open");
        identity_ = identity(descriptor_);
        folder_.reset();
        return;
    }
    static std::atomic<unsigned> drafts{0};
    do {
        draft_ = name_ + "." + std::to_string(getpid()) + "." + std::to_string(drafts++);
        descriptor_ = openat(folder_->descriptor(), draft_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    } while (descriptor_ < 0 && errno == EEXIST);
    if (descriptor_ < 0) fail("create");
}

PartFile::~PartFile()
{
    if (!draft_.empty()) unlinkat(folder_->descriptor(), draft_.c_str(), 0);
    if (descriptor_ >= 0) close(descriptor_);
}

void PartFile::append(const void* data, std::size_t bytes)
{
    const BearsFileLimit limit;
    const auto write = [&](const char* from, std::size_t count, off_t) { return ::write(descriptor_, from, count); };
    if (!transfer(static_cast<const char*>(data), bytes, 0, write)) fail("write");
}

void PartFile::write(std::size_t position, const void* data, std::size_t bytes)
{
    const BearsFileLimit limit;
    const auto write = [&](const char* from, std::size_t count, off_t at) { return pwrite(descriptor_, from, count, at); };
    if (!transfer(static_cast<const char*>(data), bytes, position, write)) fail("write");
}

void PartFile::check_name() const
{
    struct stat about{};
    if (fstatat(folder_->descriptor(), name_.c_str(), &about, AT_SYMLINK_NOFOLLOW) != 0 || !S_ISDIR(about.st_mode)) return;
    errno = EISDIR;
    fail("replace");
}

void PartFile::publish()
{
    if (descriptor_ >= 0) seal();
    if (renameat(folder_->descriptor(), draft_.c_str(), folder_->descriptor(), name_.c_str()) != 0) fail("rename");
    draft_.clear();
    folder_.reset();
}

void PartFile::read(std::size_t position, void* data, std::size_t bytes) const
{
    const auto read_from = [&](int descriptor) {
        const auto read = [&](char* to, std::size_t count, off_t at) { return pread(descriptor, to, count, at); };
        return transfer(static_cast<char*>(data), bytes, position, read);
    };
    const auto read_unchanged = [&](int descriptor) {
        errno = ESTALE;
        return identity(descriptor) == identity_ && read_from(descriptor);
    };
    if (descriptor_ >= 0) {
        if (!(draft_.empty() ? read_unchanged(descriptor_) : read_from(descriptor_))) fail("read");
        return;
    }
    const std::lock_guard turn(turn_);
    const int descriptor = open((path_ + "/" + (draft_.empty() ? name_ : draft_)).c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) fail("open");
    const bool done = read_unchanged(descriptor);
    const int reason = errno;
    close(descriptor);
    errno = reason;
    if (!done) fail("read");
}

void PartFile::rest()
{
    if (descriptor_ < 0) return;
    if (!draft_.empty()) seal();
    close(descriptor_);
    descriptor_ = -1;
}

/// The system's clock for files is coarse: whoever wrote into one at once would leave the same time. So it gets a finer one.
void PartFile::seal()
{
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    const timespec times[] = {{0, UTIME_OMIT}, now};
    futimens(descriptor_, times);
    identity_ = identity(descriptor_);
}

/// A file that was deleted may leave its number to another one.
PartFile::Identity PartFile::identity(int descriptor)
{
    struct stat about{};
    fstat(descriptor, &about);
    return {about.st_dev, about.st_ino, about.st_size, about.st_mtim.tv_sec, about.st_mtim.tv_nsec};
}

void PartFile::fail(const char* action) const
{
    const int reason = errno;
    throw Failure(ErrorClass::numerical, reason, std::string("cannot ") + action + " " + name_ + ": " + std::strerror(reason));
}

} // namespace vx
