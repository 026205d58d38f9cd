#include "platform/arena.h"

#include <algorithm>
#include <cassert>
#include <sanitizer/asan_interface.h>

// Under the address sanitizer everything but the blocks' contents is out of bounds for everybody else.
#define ARENA_CODE __attribute__((no_sanitize("address")))

namespace vireo {

// ------------------------------------------------------------------------------------------------------ blocks

ARENA_CODE bool Arena::isFree(const Header* block) {
    return block->size & free_bit;
}
ARENA_CODE uint32_t Arena::sizeWithHeader(const Header* block) {
    return block->size & ~free_bit;
}
void* Arena::payload(const Header* block) {
    return const_cast<Header*>(block + 1);
}

uint32_t Arena::offset(const void* address) const {
    return static_cast<uint32_t>(static_cast<const char*>(address) - start_);
}
Arena::FreeBlock* Arena::at(uint32_t offset) const {
    return reinterpret_cast<FreeBlock*>(start_ + offset);
}

const Arena::Header* Arena::next(const Header* block) const {
    const uint32_t place = offset(block) + sizeWithHeader(block);
    return place < size_ ? at(place) : nullptr;
}
Arena::Header* Arena::nextOf(Header* block) const {
    return const_cast<Header*>(next(block));
}

uint32_t Arena::guardOf(const Header* block) const {
    constexpr uint32_t pattern = 0x5AFEB10C;
    return pattern ^ offset(block);
}

ARENA_CODE Arena::Header* Arena::headerOf(const void* block) const {
    assert(contains(block, 1) && offset(block) % alignment == 0 && "a block of this heap");
    Header* header = static_cast<Header*>(const_cast<void*>(block)) - 1;
    assert(header->guard == guardOf(header) && !isFree(header) && "neither released before nor written over");
    return header;
}

uint32_t Arena::roundUp(size_t size) {
    const size_t whole = (size + sizeof(Header) + alignment - 1) & ~(alignment - 1);
    return static_cast<uint32_t>(std::max<size_t>(whole, smallest));
}

// -------------------------------------------------------------------------------------------------- free lists

Arena::List Arena::listFor(uint32_t size) {
    const int level = 31 - __builtin_clz(size);
    return {level, static_cast<int>(size >> (level - 3)) - steps};
}

ARENA_CODE void Arena::link(Header* block) {
    const auto [level, step] = listFor(sizeWithHeader(block));
    auto* free = static_cast<FreeBlock*>(block);
    free->size |= free_bit;
    free->asked = 0;
    free->guard = guardOf(block);
    free->previous = none;
    free->next = step_map_[level] >> step & 1 ? lists_[level][step] : none;
    if (free->next != none) at(free->next)->previous = offset(block);
    lists_[level][step] = offset(block);
    step_map_[level] |= static_cast<uint8_t>(1 << step);
    level_map_ |= 1u << level;
    ASAN_POISON_MEMORY_REGION(block, sizeWithHeader(block));
}

ARENA_CODE void Arena::unlink(Header* block) {
    const auto [level, step] = listFor(sizeWithHeader(block));
    auto* free = static_cast<FreeBlock*>(block);
    assert(free->guard == guardOf(block) && "no write past the end of the block in front");
    if (free->next != none) at(free->next)->previous = free->previous;
    if (free->previous != none) {
        at(free->previous)->next = free->next;
    } else if (free->next != none) {
        lists_[level][step] = free->next;
    } else {
        step_map_[level] &= static_cast<uint8_t>(~(1 << step));
        if (!step_map_[level]) level_map_ &= ~(1u << level);
    }
    free->size &= ~free_bit;
}

Arena::FreeBlock* Arena::findFree(uint32_t size) {
    // Rounded up to where a list begins, so that every block of that list is large enough.
    const uint32_t spread = (1u << (31 - __builtin_clz(size) - 3)) - 1;
    auto [level, step] = listFor(size + spread);
    uint32_t steps_left = level < levels ? step_map_[level] & ~0u << step : 0;
    if (!steps_left) {
        const uint32_t levels_left = level + 1 < levels ? level_map_ & ~0u << (level + 1) : 0;
        if (!levels_left) return nullptr;
        level = __builtin_ctz(levels_left);
        steps_left = step_map_[level];
    }
    return at(lists_[level][__builtin_ctz(steps_left)]);
}

// --------------------------------------------------------------------------------------------------- the arena

ARENA_CODE void Arena::start(void* memory, size_t size) {
    assert(!started() && size <= 1u << 30 && reinterpret_cast<uintptr_t>(memory) % alignment == 0);
    start_ = static_cast<char*>(memory);
    size_ = size & ~(alignment - 1);
    first_ = reinterpret_cast<Header*>(memory);
    first_->before = 0;
    first_->size = static_cast<uint32_t>(size_);
    link(first_);
}

// Makes a used block as small as `size`; the rest becomes a free block, with its neighbour when that is free.
ARENA_CODE void Arena::cut(Header* block, uint32_t size) {
    const uint32_t whole = sizeWithHeader(block);
    if (whole - size < smallest) return;
    block->size = size;
    Header* rest = nextOf(block);
    rest->before = size;
    rest->size = whole - size;
    Header* after = nextOf(rest);
    if (after && isFree(after)) {
        unlink(after);
        rest->size += sizeWithHeader(after);
        after = nextOf(rest);
    }
    if (after) after->before = rest->size;
    link(rest);
}

ARENA_CODE void* Arena::hand(Header* block, size_t asked) {
    block->asked = static_cast<uint32_t>(asked);
    block->guard = guardOf(block);
    allocated_ += sizeWithHeader(block);
    ever_allocated_ += sizeWithHeader(block);
    ASAN_UNPOISON_MEMORY_REGION(payload(block), asked);
    return payload(block);
}

void* Arena::allocate(size_t size) {
    if (size >= size_) return nullptr;
    const uint32_t needed = roundUp(size);
    FreeBlock* block = findFree(needed);
    if (!block) return nullptr;
    unlink(block);
    cut(block, needed);
    return hand(block, size);
}

ARENA_CODE void* Arena::allocateAligned(size_t wanted, size_t size) {
    assert(wanted && (wanted & (wanted - 1)) == 0);
    if (wanted <= alignment) return allocate(size);
    if (size >= size_ || wanted >= size_) return nullptr;
    const uint32_t needed = roundUp(size);
    FreeBlock* found = findFree(static_cast<uint32_t>(needed + wanted + smallest));
    if (!found) return nullptr;
    unlink(found);
    Header* block = found;
    const auto place = reinterpret_cast<uintptr_t>(payload(block));
    if (place & (wanted - 1)) {
        // What lies in front becomes a free block, so it must be large enough to be one.
        const uintptr_t aligned = (place + smallest + wanted - 1) & ~(wanted - 1);
        const uint32_t whole = sizeWithHeader(block), front = static_cast<uint32_t>(aligned - place);
        block->size = front;
        Header* rest = nextOf(block);
        rest->before = front;
        rest->size = whole - front;
        if (Header* after = nextOf(rest)) after->before = rest->size;
        link(block);
        block = rest;
    }
    cut(block, needed);
    return hand(block, size);
}

ARENA_CODE void Arena::release(void* address) {
    Header* block = headerOf(address);
    allocated_ -= sizeWithHeader(block);
    Header* after = nextOf(block);
    if (after && isFree(after)) {
        unlink(after);
        block->size += sizeWithHeader(after);
    }
    if (block->before) {
        Header* front = at(offset(block) - block->before);
        if (isFree(front)) {
            unlink(front);
            front->size += sizeWithHeader(block);
            block = front;
        }
    }
    if (Header* next = nextOf(block)) next->before = sizeWithHeader(block);
    link(block);
}

ARENA_CODE bool Arena::resize(void* address, size_t size) {
    Header* block = headerOf(address);
    if (size >= size_) return false;
    const uint32_t needed = roundUp(size), before = sizeWithHeader(block);
    if (needed > before) {
        Header* after = nextOf(block);
        if (!after || !isFree(after) || before + sizeWithHeader(after) < needed) return false;
        unlink(after);
        block->size += sizeWithHeader(after);
        if (Header* next = nextOf(block)) next->before = sizeWithHeader(block);
    }
    cut(block, needed);
    ASAN_POISON_MEMORY_REGION(address, sizeWithHeader(block) - sizeof(Header));
    allocated_ -= before;
    ever_allocated_ -= std::min(before, sizeWithHeader(block));
    hand(block, size);
    return true;
}

ARENA_CODE size_t Arena::sizeOf(const void* block) const {
    return headerOf(block)->asked;
}

bool Arena::contains(const void* address, size_t length) const {
    const auto place = reinterpret_cast<uintptr_t>(address), start = reinterpret_cast<uintptr_t>(start_);
    return started() && place >= start && place - start < size_ && length <= size_ - (place - start);
}

} // namespace vireo
