#include "buffers/packet.h"

#include <cstring>
#include <gtest/gtest.h>
#include <string>

using namespace vireo;

namespace {

std::string text(const Packet* packet) {
    std::string result(size_t(packetLength(packet)), ' ');
    packetCopyOut(packet, 0, result.data(), int(result.size()));
    return result;
}

Packet* chain(std::initializer_list<const char*> pieces) {
    Packet* first = nullptr;
    Packet** end = &first;
    for (const char* piece : pieces) {
        *end = packetFrom(piece, int(std::strlen(piece)), 0);
        end = &(*end)->next;
    }
    return first;
}

} // namespace

TEST(Packet, IsTrimmedCopiedAndPulledUpAcrossItsBuffers) {
    Packet* packet = chain({"head", "er", "", "payload"});

    struct Case {
        int offset, length;
        const char* expected;
    };
    for (const Case& it : {Case{0, whole_packet, "headerpayload"},
                           {3, 4, "derp"},
                           {4, 2, "er"},
                           {6, 100, "payload"},
                           {13, 5, ""},
                           {0, 0, ""}}) {
        Packet* copy = m_copym(packet, it.offset, it.length);
        EXPECT_EQ(text(copy), it.expected);
        m_freem(copy);
    }

    m_adj(packet, 5);
    m_adj(packet, -4);
    EXPECT_EQ(text(packet), "rpay");
    packet = packetPullup(packet, 3);
    EXPECT_EQ(packet->length, 3);
    EXPECT_EQ(text(packet), "rpay");
    EXPECT_EQ(packetPullup(packet, 5), nullptr) << "too short, and freed";
}

TEST(Packet, HeadersNeverOverwriteWhatAnotherPacketShows) {
    Packet* packet = packetFrom("data", 4, 8);
    Packet* copy = m_copym(packet, 0);
    packet = m_prepend(packet, 2);
    packetCopyIn(packet, 0, "AA", 2);
    copy = m_prepend(copy, 2);
    packetCopyIn(copy, 0, "BB", 2);
    EXPECT_EQ(text(packet), "AAdata");
    EXPECT_EQ(text(copy), "BBdata");
    m_freem(copy);

    packet = m_prepend(packet, 100); // more than there is room for
    EXPECT_EQ(packetLength(packet), 106);
    m_freem(packet);
}

TEST(ClusterPool, GetsItsClustersBackFromPacketsAndOutlivesItsDriver) {
    ClusterPool* pool = ClusterPool::create(1596, 2);
    ASSERT_TRUE(pool);
    Cluster* first = pool->get();
    Cluster* second = pool->get();
    EXPECT_EQ(pool->get(), nullptr);
    std::memcpy(first->memory + 2, "frame", 5);

    Packet* packet = packetOfCluster(first, 2, 5);
    Packet* copy = m_copym(packet, 0);
    m_freem(packet);
    EXPECT_EQ(pool->available(), 0) << "the copy still shows it";
    copy = packetKeep(copy);
    EXPECT_EQ(pool->available(), 1);
    EXPECT_EQ(text(copy), "frame");
    m_freem(copy);

    pool->remove();
    ClusterPool::free(second); // the last one takes the pool along (the leak checker looks)
}
