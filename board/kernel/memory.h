#pragma once

// The card's memory as its devices see it. One region below 4 GiB holds the application's heap, so that the
// address of anything on it fits a 32-bit word: descriptors, request records and messages keep their exact
// layouts. Stacks, globals and `new` lie elsewhere; what a device may read is copied to the heap first.

#include <cstddef>
#include <cstdint>

namespace kernel {

inline constexpr size_t card_memory_size = 64 * 1024 * 1024;

// Contiguous memory of the card: the whole region, once. Null when it is gone or larger than what there is.
void* allocateContiguous(size_t size);

// The 32-bit address of something in the card's memory; 0 for null. Anything else is a fault of the caller.
uint32_t physical(const void* address);

// The way back for devices. Null when any byte of the range lies outside the card's memory: devices must
// refuse.
void* cardMemory(uint32_t address, size_t length);

// Whether the bytes can be read without a fault, anywhere in the process.
bool readable(const void* address, size_t length);

} // namespace kernel
