#pragma once

// The card's own heap. What lies on it has an address that fits 32 bits, so that devices and the printer can be
// given it: DMA buffers, request records, messages with pointers in them. Everything else uses `new` and
// containers.

#include <cstddef>
#include <cstdint>
#include <memory>

namespace vireo {

// Null when the heap is used up.
void* malloc(size_t size);
void* calloc(size_t count, size_t size);
void* realloc(void* block, size_t size);
void* memalign(size_t alignment, size_t size);
void free(void* block);

size_t memSizeOfBlock(const void* block);
bool onHeap(const void* address, size_t length = 1);

// Addresses as 32-bit words and back: the argument must lie on the heap, or be null.
uint32_t heapWord(const void* address);
void* heapPointer(uint32_t word);

struct HeapUse {
    size_t total, allocated, ever_allocated; // bytes
};
HeapUse heapUse();
int memShow(int level); // 0: a summary, 1: also what lies where

class Arena; // platform/arena.h
const Arena& heapArena();

// Start-up only: asks the kernel for the card's memory, and returns false when it refuses. The first allocation
// does so too, with all there is.
bool startHeap(size_t size);
void* heapStart(); // null before it exists

struct HeapFree {
    void operator()(void* block) const { vireo::free(block); }
};
template<class T>
using HeapPtr = std::unique_ptr<T, HeapFree>;

} // namespace vireo
