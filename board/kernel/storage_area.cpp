#include "board/kernel/storage_area.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace kernel {

namespace {

constexpr mode_t file_mode = 0600; // keys and passwords end up here

int writeAll(int descriptor, const void* buffer, size_t count, size_t offset) {
    const auto* bytes = static_cast<const char*>(buffer);
    while (count > 0) {
        const ssize_t written = ::pwrite(descriptor, bytes, count, static_cast<off_t>(offset));
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return written < 0 ? errno : EIO;
        bytes += written;
        offset += static_cast<size_t>(written);
        count -= static_cast<size_t>(written);
    }
    return 0;
}

// A new name in a folder is only there for good when the folder is on the disk as well. Some shared folders know no such thing.
int syncFolderOf(const std::string& file) {
    const size_t slash = file.rfind('/');
    const std::string folder = slash == std::string::npos ? "." : file.substr(0, slash + 1);
    const int descriptor = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0) return errno;
    const int error = ::fsync(descriptor) == 0 || errno == EINVAL ? 0 : errno;
    ::close(descriptor);
    return error;
}

} // namespace

StorageArea::~StorageArea() {
    close();
}

int StorageArea::open() {
    if (descriptor_ >= 0) return 0;
    descriptor_ = ::open(file_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, file_mode);
    return descriptor_ >= 0 ? 0 : errno;
}

void StorageArea::close() {
    if (descriptor_ >= 0) ::close(descriptor_);
    descriptor_ = -1;
}

bool StorageArea::exists() const {
    return ::access(file_.c_str(), F_OK) == 0;
}

size_t StorageArea::length() {
    struct stat status;
    if (open() != 0 || ::fstat(descriptor_, &status) != 0) return 0;
    return std::min(static_cast<size_t>(status.st_size), capacity_);
}

int StorageArea::read(size_t offset, void* buffer, size_t count) {
    if (!fits(offset, count)) return EINVAL;
    if (const int error = open()) return error;
    auto* bytes = static_cast<char*>(buffer);
    while (count > 0) {
        const ssize_t got = ::pread(descriptor_, bytes, count, static_cast<off_t>(offset));
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return errno;
        if (got == 0) break;
        bytes += got;
        offset += static_cast<size_t>(got);
        count -= static_cast<size_t>(got);
    }
    std::memset(bytes, erased, count);
    return 0;
}

int StorageArea::write(size_t offset, const void* buffer, size_t count) {
    if (!fits(offset, count)) return EINVAL;
    if (const int error = open()) return error;
    const size_t end = length();
    if (offset > end) {
        const std::vector<unsigned char> gap(offset - end, erased);
        if (const int error = writeAll(descriptor_, gap.data(), gap.size(), end)) return error;
    }
    if (const int error = writeAll(descriptor_, buffer, count, offset)) return error;
    return ::fdatasync(descriptor_) == 0 ? 0 : errno;
}

int StorageArea::erase() {
    const std::vector<unsigned char> blank(room_ == Room::reserved ? capacity_ : 0, erased);
    const int error = replace(blank.data(), blank.size());
    // A full disk takes no second file, but it still holds the first. Flash promises no more of an erase that
    // is cut short.
    return error && room_ == Room::reserved ? write(0, blank.data(), blank.size()) : error;
}

int StorageArea::replace(const void* content, size_t length) {
    if (!fits(0, length)) return EINVAL;
    const std::string next = file_ + ".new";
    const int descriptor = ::open(next.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, file_mode);
    if (descriptor < 0) return errno;
    int error = writeAll(descriptor, content, length, 0);
    if (!error && ::fsync(descriptor) != 0) error = errno;
    if (!error && std::rename(next.c_str(), file_.c_str()) != 0) error = errno;
    if (error) {
        ::close(descriptor);
        ::unlink(next.c_str());
        return error;
    }
    close();
    descriptor_ = descriptor;
    return syncFolderOf(file_);
}

} // namespace kernel
