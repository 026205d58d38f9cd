#include "platform/heap.h"

#include "board/kernel/memory.h"
#include "platform/arena.h"
#include "platform/errors.h"

#include <algorithm>
#include <cassert>
#include <cstring>

namespace vireo {

static Arena arena;

bool startHeap(size_t size) {
    if (arena.started()) return true;
    void* memory = kernel::allocateContiguous(size);
    if (memory) arena.start(memory, size);
    return memory != nullptr;
}

void* heapStart() {
    return arena.memory();
}

static Arena& heap() {
    if (!arena.started()) startHeap(kernel::card_memory_size);
    return arena;
}

// What an allocation returns, with the reason when it is null.
static void* orNoMemory(void* block) {
    if (!block) errno = error_no_memory;
    return block;
}

void* malloc(size_t size) {
    return orNoMemory(heap().allocate(size));
}

void* calloc(size_t count, size_t size) {
    size_t bytes;
    if (__builtin_mul_overflow(count, size, &bytes)) return orNoMemory(nullptr);
    void* block = malloc(bytes);
    if (block) std::memset(block, 0, bytes);
    return block;
}

void* memalign(size_t alignment, size_t size) {
    return orNoMemory(heap().allocateAligned(alignment, size));
}

void* realloc(void* block, size_t size) {
    if (!block) return malloc(size);
    if (arena.resize(block, size)) return block;
    void* larger = malloc(size);
    if (!larger) return nullptr;
    std::memcpy(larger, block, std::min(size, arena.sizeOf(block)));
    arena.release(block);
    return larger;
}

void free(void* block) {
    if (block) arena.release(block);
}

size_t memSizeOfBlock(const void* block) {
    return arena.sizeOf(block);
}

bool onHeap(const void* address, size_t length) {
    return arena.contains(address, length);
}

uint32_t heapWord(const void* address) {
    assert((!address || onHeap(address)) && "what travels as a word is copied to the heap first");
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(address));
}

void* heapPointer(uint32_t word) {
    void* address = reinterpret_cast<void*>(static_cast<uintptr_t>(word));
    assert(!address || onHeap(address));
    return address;
}

const Arena& heapArena() {
    return heap();
}

HeapUse heapUse() {
    const Arena& now = heap();
    return {now.total(), now.allocated(), now.everAllocated()};
}

} // namespace vireo
