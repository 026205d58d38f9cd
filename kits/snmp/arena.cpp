/*
 * Cuts allocations from the front of larger blocks got through the hooks. Pieces are not given
 * back singly: the blocks form a list, and the destructor frees them together.
 */
#include "kits/snmp/hooks.h"

#include <algorithm>
#include <cstring>

namespace snmp {

constexpr size_t usual_block = 4096;

Arena::~Arena() {
    while (blocks_) {
        Block* next = blocks_->next;
        hooks_.snmpdMemoryFree(blocks_);
        blocks_ = next;
    }
}

void* Arena::allocate(size_t size) {
    constexpr size_t alignment = alignof(max_align_t);
    size = (size + alignment - 1) / alignment * alignment;
    // The unused end of the old block is given up. With an alignment of 16, 5000 bytes become
    // 5008, which with the header exceed 4096 and get a block of just that size.
    if (size > left_) {
        constexpr size_t header = std::max(sizeof(Block), alignment);
        size_t block_size = std::max(usual_block, size + header);
        Block* block = static_cast<Block*>(hooks_.snmpdMemoryAlloc(block_size));
        if (!block) return nullptr;
        block->next = blocks_;
        blocks_ = block;
        free_ = reinterpret_cast<uint8_t*>(block) + header;
        left_ = block_size - header;
    }
    void* result = free_;
    free_ += size;
    left_ -= size;
    return result;
}

Oid Arena::copy(Oid arcs) {
    uint32_t* copied = static_cast<uint32_t*>(allocate(arcs.size_bytes()));
    if (!copied) return {};
    std::ranges::copy(arcs, copied);
    return {copied, arcs.size()};
}

} // namespace snmp
