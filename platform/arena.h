#pragma once

// An allocator on one piece of memory. Every call takes the same short time, however full the arena is.
//
// Free blocks hang in lists by size: eight lists for each power of two. A request takes the first block of the
// first list whose blocks are all large enough, and neighbours that are free become one again at once.

#include <cstddef>
#include <cstdint>

namespace vireo {

class Arena {
public:
    static constexpr size_t alignment = 16;

    Arena() = default;
    Arena(const Arena&) = delete;
    void start(void* memory, size_t size); // aligned; at most 1 GiB
    bool started() const { return first_ != nullptr; }
    void* memory() const { return start_; }

    void* allocate(size_t size); // null when there is no room
    void* allocateAligned(size_t alignment, size_t size);
    bool resize(void* block, size_t size); // where it is; false when it has no room to grow
    void release(void* block);             // asserts that it is a block of this arena, and whole

    size_t sizeOf(const void* block) const; // as it was asked for
    bool contains(const void* address, size_t length) const;

    // In bytes, with what the arena itself needs for each block.
    size_t total() const { return size_; }
    size_t allocated() const { return allocated_; }
    size_t everAllocated() const { return ever_allocated_; }

    // Calls `visit(address, size, is_free)` for each block, in the order of their addresses.
    template<class Visit>
    void forEach(Visit visit) const {
        for (const Header* block = first_; block; block = next(block))
            visit(payload(block), sizeWithHeader(block), isFree(block));
    }

private:
    struct Header {
        uint32_t before; // size of the block in front; 0 for the first
        uint32_t size;   // with this header; the lowest bit says that it is free
        uint32_t asked;
        uint32_t guard; // shows a bad address, a second release, and a write past the block in front
    };
    struct FreeBlock : Header {
        uint32_t next, previous; // offsets from the start; `none` ends the list
    };
    static constexpr int levels = 31, steps = 8;
    static constexpr uint32_t none = ~0u;
    static constexpr uint32_t smallest = 32, free_bit = 1;

    struct List {
        int level, step;
    };
    static List listFor(uint32_t size);
    static uint32_t roundUp(size_t size);
    static bool isFree(const Header* block);
    static uint32_t sizeWithHeader(const Header* block);
    static void* payload(const Header* block);
    const Header* next(const Header* block) const;

    uint32_t guardOf(const Header* block) const;
    uint32_t offset(const void* address) const;
    FreeBlock* at(uint32_t offset) const;
    Header* headerOf(const void* block) const;
    Header* nextOf(Header* block) const;

    void link(Header* block);
    void unlink(Header* block);
    FreeBlock* findFree(uint32_t size);
    void cut(Header* block, uint32_t size);
    void* hand(Header* block, size_t asked);

    char* start_ = nullptr;
    Header* first_ = nullptr;
    size_t size_ = 0;
    size_t allocated_ = 0, ever_allocated_ = 0;
    uint32_t level_map_ = 0;
    uint8_t step_map_[levels] = {};
    uint32_t lists_[levels][steps] = {};
};

} // namespace vireo
