#include "buffers/zbuf.h"

#include <utility>
#include <vector>

namespace vireo {
namespace {

// A chain's name is its place in the table with the number of its use, so that an old one is refused.
struct Chain {
    Packet* packet = nullptr;
    uint32_t use = 0; // odd while the place is taken
};
std::vector<Chain> chains;
std::vector<uint32_t> free_places;

constexpr uint32_t place_bits = 12, most_chains = 1 << place_bits, place_mask = most_chains - 1;

ZbufId nameOf(uint32_t place) {
    return chains[place].use << place_bits | place;
}

Chain* find(ZbufId id) {
    const uint32_t place = id & place_mask;
    if (place >= chains.size() || !(chains[place].use & 1) || nameOf(place) != id) return nullptr;
    return &chains[place];
}

// The link that leads to the byte at `offset`, with a buffer's start there: an earlier buffer is cut in two.
Packet** linkAt(Packet** link, int offset) {
    for (; *link && offset >= (*link)->length; link = &(*link)->next)
        offset -= (*link)->length;
    if (offset == 0) return link;
    if (!*link) return nullptr;
    Packet* const first = *link;
    Packet* const rest = m_copym(first, offset, first->length - offset);
    if (!rest) return nullptr;
    rest->next = first->next;
    first->next = rest;
    first->length = offset;
    return &first->next;
}

} // namespace

ZbufId zbufOfPacket(Packet* packet) {
    if (free_places.empty()) {
        if (chains.size() == most_chains) return 0;
        free_places.push_back(uint32_t(chains.size()));
        chains.emplace_back();
    }
    const uint32_t place = free_places.back();
    free_places.pop_back();
    ++chains[place].use;
    chains[place].packet = packet;
    return nameOf(place);
}

ZbufId zbufCreate() {
    return zbufOfPacket(nullptr);
}

Packet* zbufTake(ZbufId id) {
    Chain* chain = find(id);
    if (!chain) return nullptr;
    ++chain->use;
    free_places.push_back(id & place_mask);
    return std::exchange(chain->packet, nullptr);
}

int zbufDelete(ZbufId id) {
    if (!find(id)) return -1;
    m_freem(zbufTake(id));
    return 0;
}

int zbufLength(ZbufId id) {
    const Chain* chain = find(id);
    return chain ? packetLength(chain->packet) : -1;
}

const Packet* zbufData(ZbufId id) {
    const Chain* chain = find(id);
    return chain ? chain->packet : nullptr;
}

void zbufCut(ZbufId id, int length) {
    Chain* chain = find(id);
    if (!chain) return;
    m_adj(chain->packet, length);
    while (chain->packet && chain->packet->length == 0) {
        Packet* const empty = chain->packet;
        chain->packet = std::exchange(empty->next, nullptr);
        m_freem(empty);
    }
}

const Packet* zbufInsertCopy(ZbufId id, const Packet* position, int offset, const void* data, int length) {
    Chain* chain = find(id);
    if (!chain || offset < 0 || length < 0) return nullptr;
    Packet** start = &chain->packet;
    while (position && *start && *start != position)
        start = &(*start)->next;
    Packet** link = linkAt(start, offset);
    Packet* inserted = link ? packetFrom(data, length, 0) : nullptr;
    if (!inserted) return nullptr;
    inserted->next = *link;
    return *link = inserted;
}

int zbufExtractCopy(ZbufId id, const Packet* position, int offset, void* buffer, int length) {
    const Chain* chain = find(id);
    if (!chain || offset < 0 || length < 0) return -1;
    return packetCopyOut(position ? position : chain->packet, offset, buffer, length);
}

} // namespace vireo
