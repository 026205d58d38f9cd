#pragma once

// The printer link's own buffers. They circulate: none is allocated while there are free ones.

#include "buffers/zbuf.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace vireo {

// For back-channel data: plain, or as parts of zero-copy chains, from which they come back by themselves.
class WriteBuffers {
public:
    static constexpr int size = 0x5B4;

    explicit WriteBuffers(int count);
    uint8_t* get();
    void free(uint8_t* buffer);
    Packet* getPacket(int length); // shows the first `length` bytes of one; null without memory
    int created() const { return created_; }
    int available() const { return int(free_.size()); }

private:
    struct Buffer {
        Cluster cluster; // first: the release routine gets its address
        WriteBuffers* owner;
        uint8_t data[size];
    };
    Buffer* take();
    static Buffer* of(uint8_t* data);

    std::vector<Buffer*> free_;
    int created_ = 0;
};

// For datagrams: each as long as the longest can be.
class DgramPool {
public:
    static constexpr uint32_t buffer_size = 0x2000;

    int bufCreate(int count); // how many it made
    uint8_t* bufGet();        // null when all are in use
    void bufFree(const uint8_t* buffer);

private:
    std::vector<std::unique_ptr<uint8_t[]>> buffers_;
    std::vector<uint8_t*> free_;
};

} // namespace vireo
