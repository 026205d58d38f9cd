#pragma once

// One piece of the card's storage, kept in a file of the host: a flash sector, a partition, an NVRAM.
//
// Every change is on the host's disk before the call returns. A power cut (or `kill -9`) leaves whole pages of
// a write, each with its old or its new content, and everything else as one piece: old or new.

#include <cstddef>
#include <cstdint>
#include <string>

namespace kernel {

class StorageArea {
public:
    static constexpr size_t page_size = 512;
    static constexpr unsigned char erased = 0xFF;

    // `reserved` room on the host's disk is taken with the first erase, so that later writes find it;
    // `as_needed` is for what is large and seldom used. What the file does not hold yet reads as erased.
    enum class Room { reserved, as_needed };
    StorageArea(std::string file, size_t capacity, Room room = Room::reserved)
        : file_(std::move(file)), capacity_(capacity), room_(room) {}
    StorageArea(const StorageArea&) = delete;
    ~StorageArea();

    // 0, or the host's error number; the area is then as it was, or as a power cut would have left it.
    int read(size_t offset, void* buffer, size_t count);
    int write(size_t offset, const void* buffer, size_t count);
    int erase();                                     // on a full disk page by page
    int replace(const void* content, size_t length); // a whole new content in the place of the old one

    size_t length(); // bytes from the start to the last one written
    bool exists() const;
    size_t capacity() const { return capacity_; }
    const std::string& file() const { return file_; }

private:
    bool fits(size_t offset, size_t count) const { return offset <= capacity_ && count <= capacity_ - offset; }
    int open();
    void close();

    std::string file_;
    size_t capacity_;
    Room room_;
    int descriptor_ = -1;
};

} // namespace kernel
