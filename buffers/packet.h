#pragma once

// Packets: what travels between drivers, the stack and the protocol families. A packet is a chain of buffers,
// each of which shows a part of a cluster (a block of memory that several buffers may share). So headers come
// and go without the data being copied.
//
// Whoever is handed a packet owns it: it passes the packet on or frees it. Nothing here waits.

#include <cstdint>
#include <vector>

namespace vireo {

struct EndObject;
class ClusterPool;

struct Cluster {
    uint8_t* memory = nullptr; // null when it is somebody else's, which nothing may be put in front of
    int size = 0;
    int users = 1;                       // buffers that show a part of it, and its first holder
    void (*release)(Cluster*) = nullptr; // called when the last user is gone
    ClusterPool* pool = nullptr;         // null when it came from nowhere in particular
};

struct Packet {
    static constexpr uint32_t broadcast = 1, multicast = 2; // flags: how the frame was addressed

    Packet* next = nullptr;        // the rest of the same packet
    Packet* next_packet = nullptr; // for whoever keeps packets in a queue
    uint8_t* data = nullptr;
    int length = 0; // of this buffer alone
    Cluster* cluster = nullptr;
    // These stand in the first buffer only.
    uint32_t flags = 0;
    EndObject* device = nullptr; // the port that it came in by
};

inline constexpr int max_link_header = 32; // room that a new packet keeps free in front of its data
inline constexpr int whole_packet = 0x7FFFFFFF;

// An empty packet in one buffer with room for `size` bytes behind `headroom` free ones; null without memory.
Packet* packetCreate(int size, int headroom = max_link_header);
Packet* packetFrom(const void* data, int length, int headroom = max_link_header);
void m_freem(Packet* packet); // all of it; null is fine

int packetLength(const Packet* packet);

// Makes `length` more bytes in front of the data. Null without memory, and the packet is freed.
Packet* m_prepend(Packet* packet, int length);

// Cuts `length` bytes off the front, or off the end when it is negative. Cutting more than there is leaves
// none.
void m_adj(Packet* packet, int length);

// A packet that shows the same bytes without copying them, so neither side may write to them. Cut to what there
// is; null without memory.
Packet* m_copym(const Packet* packet, int offset, int length = whole_packet);

// Makes the first `length` bytes lie in the first buffer. Null when there are fewer or no memory, and the
// packet is freed.
Packet* packetPullup(Packet* packet, int length);

// Both return how many bytes they copied: fewer when the packet ends before.
int packetCopyOut(const Packet* packet, int offset, void* buffer, int length);
int packetCopyIn(Packet* packet, int offset, const void* data, int length);

// The same bytes in memory of their own, for whoever keeps a packet: a driver's clusters must soon go back.
// Null without memory. The packet is freed in any case.
Packet* packetKeep(Packet* packet);

// ---------------------------------------------------------------------------------------- clusters for drivers

// A driver's own clusters, all of one size, in the card's memory where devices can reach them. Those that are
// still in packets when the driver lets go of its pool come back by themselves.
class ClusterPool {
public:
    static ClusterPool* create(int cluster_size, int count); // null when the card's memory is used up
    void remove();

    Cluster* get(); // null when all are in use
    static void free(Cluster* cluster);
    int available() const { return int(free_.size()); }
    int clusterSize() const { return size_; }
    int count() const { return int(clusters_.size()); }
    int mostUsed() const { return count() - fewest_free_; } // at one time
    static const ClusterPool* newest() { return newest_; }  // null when there is none

private:
    ClusterPool() = default;
    ~ClusterPool();
    static void comeBack(Cluster* cluster);

    uint8_t* memory_ = nullptr;
    int size_ = 0;
    std::vector<Cluster> clusters_;
    std::vector<Cluster*> free_;
    int fewest_free_ = 0;
    bool removed_ = false;
    static inline ClusterPool* newest_ = nullptr;
};

// A packet of one buffer that shows `length` bytes of the cluster from `offset`, and now holds the cluster.
// Null without memory; then the cluster stays the caller's.
Packet* packetOfCluster(Cluster* cluster, int offset, int length);

} // namespace vireo
