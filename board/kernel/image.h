#pragma once

// How the kernel runs the application image: as a driver, through the table of entry points that the image
// exports.

#include "board/kernel/device_files.h"

#include <cstdint>

namespace kernel {

struct EntryPoints {
    int (*open)();
    int (*close)();
    int (*read)();
    int (*write)();
    int (*select)();
    int (*ioctl)(intptr_t device, intptr_t file, int command, intptr_t argument);
    int (*install)();
    int (*uninstall)();
};

// What the kernel asks of the image by `ioctl`. All return 0, or -1 with the reason in `errno`.
enum ImageCommand {
    image_idle = 0,
    image_heap_start = 1,    // -> uint32_t*: 0 before the image has its heap
    image_heap_size = 2,     // -> uint32_t*
    image_heap_mapping = 3,  // uint32_t*: where the kernel sees the heap
    image_start = 4,         // returns when the image has handed over to a task of its own
    image_await_request = 5, // uint32_t*: waits, and leaves there where the kernel finds the next FileRequest
    image_request_done = 6,
    image_console_input = 7, // const char*, ended by a zero
    image_last_command = 20
};

// Installs the image, lends it a thread that carries out its file requests, and starts it. False: it did not
// start.
bool runImage(const EntryPoints& image, DeviceFiles& files);

} // namespace kernel
