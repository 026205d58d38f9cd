#pragma once

// The application image: what the resident kernel calls, and how the system comes up in it.
//
//     entry_points -> kediface_ioctl (start) -> eztStartup -> vslLaunch -> ztStartup, the product's own

#include "board/kernel/image.h"

namespace vireo {

extern const kernel::EntryPoints entry_points;

int eztStartup(int callback, int parameter, int cold_reset, int capabilities); // what vslLaunch returns

// Brings up the ground that all tasks stand on: heap, devices, tasks, timers, the manufacturing record, the
// objects that exist from the start. Then it lets the product start its tasks. Returns 0, or -1 without a heap.
int vslLaunch();

// Runs the image's constructors, the last one first.
int eztLaunch();

// Where the linker has put it.
struct ImageSection {
    const char *start, *after;
    size_t size() const { return static_cast<size_t>(after - start); }
};
extern const ImageSection image_text, image_data, image_bss;

int ztilibMemInit();  // asks the kernel for the heap; 0, or -1 when there is none
void ztilibMemShow(); // where the image lies, and its heap
void print_text_start();

// ------------------------------------------------------------------------------ what each product brings along

// Creates the start-up task and returns.
void ztStartup();

// Objects that need tasks or semaphores, so they cannot be constructed before `main`. The count may be left to
// be found (`count_them`): the list ends with a null.
using Constructor = void (*)();
inline constexpr int count_them = -1;
struct ConstructorList {
    int count;
    const Constructor* routines;
};
extern const ConstructorList image_constructors;
void call_ctors(const ConstructorList& list);

} // namespace vireo
