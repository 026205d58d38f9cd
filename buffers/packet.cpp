#include "buffers/packet.h"

#include "platform/heap.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <memory>
#include <new>

namespace vireo {
namespace {

void letGo(Cluster* cluster) {
    if (!cluster) return;
    assert(cluster->users > 0);
    if (--cluster->users == 0) cluster->release(cluster);
}

// A cluster with its memory behind it.
Cluster* createCluster(int size) {
    void* block = ::operator new(sizeof(Cluster) + size_t(size), std::nothrow);
    if (!block) return nullptr;
    auto* cluster = new (block) Cluster;
    cluster->memory = reinterpret_cast<uint8_t*>(cluster + 1);
    cluster->size = size;
    cluster->release = [](Cluster* unused) { ::operator delete(unused); };
    return cluster;
}

int headroom(const Packet* buffer) {
    const Cluster* cluster = buffer->cluster;
    return cluster && cluster->memory && cluster->users == 1 ? int(buffer->data - cluster->memory) : 0;
}

// Calls `visit(bytes, length)` for each piece of a range until it ends. Returns how many bytes it showed.
template<class Visitor>
int walk(const Packet* packet, int offset, int length, Visitor visit) {
    assert(offset >= 0 && length >= 0);
    int shown = 0;
    for (; packet && shown < length; packet = packet->next) {
        if (offset >= packet->length) {
            offset -= packet->length;
            continue;
        }
        const int piece = std::min(packet->length - offset, length - shown);
        visit(packet->data + offset, piece, shown);
        shown += piece;
        offset = 0;
    }
    return shown;
}

} // namespace

Packet* packetCreate(int size, int headroom) {
    assert(size >= 0 && headroom >= 0);
    Cluster* cluster = createCluster(headroom + size);
    if (!cluster) return nullptr;
    Packet* packet = packetOfCluster(cluster, headroom, 0);
    if (!packet) letGo(cluster);
    return packet;
}

Packet* packetFrom(const void* data, int length, int headroom) {
    Packet* packet = packetCreate(length, headroom);
    if (!packet) return nullptr;
    if (length) std::memcpy(packet->data, data, size_t(length));
    packet->length = length;
    return packet;
}

Packet* packetOfCluster(Cluster* cluster, int offset, int length) {
    assert(offset >= 0 && length >= 0 && offset + length <= cluster->size);
    auto* packet = new (std::nothrow) Packet;
    if (!packet) return nullptr;
    packet->data = cluster->memory + offset;
    packet->length = length;
    packet->cluster = cluster;
    return packet;
}

void m_freem(Packet* packet) {
    while (packet) {
        Packet* next = packet->next;
        letGo(packet->cluster);
        delete packet;
        packet = next;
    }
}

int packetLength(const Packet* packet) {
    int length = 0;
    for (; packet; packet = packet->next)
        length += packet->length;
    return length;
}

Packet* m_prepend(Packet* packet, int length) {
    assert(packet && length >= 0);
    if (headroom(packet) >= length) {
        packet->data -= length;
        packet->length += length;
        return packet;
    }
    Packet* front = packetCreate(length);
    if (!front) {
        m_freem(packet);
        return nullptr;
    }
    front->length = length;
    front->flags = packet->flags;
    front->device = packet->device;
    front->next = packet;
    return front;
}

void m_adj(Packet* packet, int length) {
    if (length >= 0) {
        for (; packet && length > 0; packet = packet->next) {
            const int cut = std::min(length, packet->length);
            packet->data += cut;
            packet->length -= cut;
            length -= cut;
        }
        return;
    }
    int keep = std::max(0, packetLength(packet) + length);
    for (; packet; packet = packet->next) {
        packet->length = std::min(packet->length, keep);
        keep -= packet->length;
    }
}

Packet* m_copym(const Packet* packet, int offset, int length) {
    Packet* first = nullptr;
    Packet** end = &first;
    for (const Packet* buffer = packet; buffer; buffer = buffer->next) {
        if (offset >= buffer->length && !(offset == 0 && !buffer->next && !first)) {
            offset -= buffer->length;
            continue;
        }
        auto* copy = new (std::nothrow) Packet(*buffer);
        if (!copy) {
            m_freem(first);
            return nullptr;
        }
        copy->next = copy->next_packet = nullptr;
        copy->data += offset;
        copy->length = std::min(buffer->length - offset, length);
        if (copy->cluster) ++copy->cluster->users;
        *end = copy;
        end = &copy->next;
        length -= copy->length;
        offset = 0;
        if (length == 0) break;
    }
    if (first) {
        first->flags = packet->flags;
        first->device = packet->device;
    }
    return first ? first : packetCreate(0);
}

Packet* packetPullup(Packet* packet, int length) {
    if (packet && packet->length >= length) return packet;
    if (!packet || packetLength(packet) < length) {
        m_freem(packet);
        return nullptr;
    }
    Packet* front = packetCreate(length);
    if (front) {
        front->length = packetCopyOut(packet, 0, front->data, length);
        front->flags = packet->flags;
        front->device = packet->device;
        m_adj(packet, length);
        front->next = packet;
    } else {
        m_freem(packet);
    }
    return front;
}

int packetCopyOut(const Packet* packet, int offset, void* buffer, int length) {
    return walk(packet, offset, length, [buffer](const uint8_t* data, int piece, int shown) {
        std::memcpy(static_cast<uint8_t*>(buffer) + shown, data, size_t(piece));
    });
}

int packetCopyIn(Packet* packet, int offset, const void* data, int length) {
    return walk(packet, offset, length, [data](uint8_t* to, int piece, int shown) {
        std::memcpy(to, static_cast<const uint8_t*>(data) + shown, size_t(piece));
    });
}

Packet* packetKeep(Packet* packet) {
    const int length = packetLength(packet);
    Packet* kept = packetCreate(length);
    if (kept) {
        kept->length = packetCopyOut(packet, 0, kept->data, length);
        kept->flags = packet->flags;
        kept->device = packet->device;
    }
    m_freem(packet);
    return kept;
}

// ------------------------------------------------------------------------------------------------------- pools

ClusterPool* ClusterPool::create(int cluster_size, int count) {
    assert(cluster_size > 0 && count > 0);
    constexpr int alignment = 64; // a cache line: a device never shares one with its neighbour
    auto pool = std::unique_ptr<ClusterPool, void (*)(ClusterPool*)>(
        new ClusterPool, [](ClusterPool* unused) { delete unused; });
    pool->size_ = cluster_size;
    const int stride = (cluster_size + alignment - 1) / alignment * alignment;
    pool->memory_ = static_cast<uint8_t*>(memalign(alignment, size_t(stride) * size_t(count)));
    if (!pool->memory_) return nullptr;
    pool->clusters_.resize(size_t(count));
    for (int i = 0; i < count; ++i) {
        Cluster& cluster = pool->clusters_[size_t(i)];
        cluster.memory = pool->memory_ + i * stride;
        cluster.size = cluster_size;
        cluster.release = comeBack;
        cluster.pool = pool.get();
        pool->free_.push_back(&cluster);
    }
    pool->fewest_free_ = count;
    return newest_ = pool.release();
}

ClusterPool::~ClusterPool() {
    if (newest_ == this) newest_ = nullptr;
    vireo::free(memory_);
}

Cluster* ClusterPool::get() {
    if (free_.empty()) return nullptr;
    Cluster* cluster = free_.back();
    free_.pop_back();
    fewest_free_ = std::min(fewest_free_, available());
    cluster->users = 1;
    return cluster;
}

void ClusterPool::free(Cluster* cluster) {
    letGo(cluster);
}

void ClusterPool::comeBack(Cluster* cluster) {
    ClusterPool* pool = cluster->pool;
    pool->free_.push_back(cluster);
    if (pool->removed_ && pool->free_.size() == pool->clusters_.size()) delete pool;
}

void ClusterPool::remove() {
    removed_ = true;
    if (free_.size() == clusters_.size()) delete this;
}

} // namespace vireo
