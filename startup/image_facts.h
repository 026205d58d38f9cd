#pragma once

// What the data store tells about the running image: how it was built, and how much of the card's heap it uses.

#include "datastore/key.h"

namespace vireo {

inline constexpr Key key_build_date = 0x18420001, key_build_time = 0x18420002, key_build_view = 0x18420003,
                     key_build_options = 0x18420004, key_build_comment = 0x18420005;

// In bytes, as they are when they are read
inline constexpr Key key_heap_ever_allocated = 0x08090029, key_heap_allocated = 0x0809002F,
                     key_heap_free = 0x08090030;

// Start-up only: 0, or -1.
int init_build_info();
int createVrMemObjects();

void print_build_info();

} // namespace vireo
