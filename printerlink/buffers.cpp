#include "printerlink/buffers.h"

#include "printerlink/log_codes.h"

#include <cstddef>

namespace vireo {

WriteBuffers::WriteBuffers(int count) {
    for (int i = 0; i < count; i++)
        free(take()->data);
}

WriteBuffers::Buffer* WriteBuffers::take() {
    if (free_.empty()) {
        created_++;
        return new Buffer{{}, this, {}};
    }
    Buffer* buffer = free_.back();
    free_.pop_back();
    return buffer;
}

WriteBuffers::Buffer* WriteBuffers::of(uint8_t* data) {
    return reinterpret_cast<Buffer*>(data - offsetof(Buffer, data));
}

uint8_t* WriteBuffers::get() {
    return take()->data;
}

void WriteBuffers::free(uint8_t* buffer) {
    if (buffer) free_.push_back(of(buffer));
}

Packet* WriteBuffers::getPacket(int length) {
    Buffer* buffer = take();
    buffer->cluster = {.memory = buffer->data, .size = size, .release = [](Cluster* cluster) {
                           Buffer* buffer = reinterpret_cast<Buffer*>(cluster);
                           buffer->owner->free_.push_back(buffer);
                       }};
    Packet* packet = packetOfCluster(&buffer->cluster, 0, length);
    if (!packet) free_.push_back(buffer);
    return packet;
}

int DgramPool::bufCreate(int count) {
    for (int i = 0; i < count; i++) {
        buffers_.push_back(std::make_unique<uint8_t[]>(buffer_size));
        free_.push_back(buffers_.back().get());
    }
    return count;
}

uint8_t* DgramPool::bufGet() {
    if (free_.empty()) return nullptr;
    uint8_t* buffer = free_.back();
    free_.pop_back();
    return buffer;
}

void DgramPool::bufFree(const uint8_t* buffer) {
    if (!buffer) return;
    for (auto& own : buffers_)
        if (own.get() == buffer) return free_.push_back(own.get());
    logError(log_datagram_pool, "a datagram buffer came back that is not the pool's");
}

} // namespace vireo
