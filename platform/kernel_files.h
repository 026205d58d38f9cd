#pragma once

// The kernel's own files, which the image reaches by request: a thread of the kernel carries out one request at
// a time. Only the board's storage (platform/board_port.h) uses them; services have files of their own
// (platform/io.h).
//
// Every function returns -1 when it fails, with the kernel's reason in `errno`.

#include "board/kernel/device_files.h"

#include <cstdint>

namespace vireo {

int ztiAppOpen(const char* path, int flags, int mode);
int ztiAppClose(int file);
int ztiAppIoctl(int file, int command, void* argument); // the argument lies on the heap, or is null
int ztiAppRead(int file, void* buffer, int count);      // so do the buffers
int ztiAppWrite(int file, const void* buffer, int count);
int ztiAppSeek(int file, int offset, int whence);

// Addresses on the heap as the kernel sees them. Null stays null.
uint32_t kernelAddress(const void* address);

// The kernel's end of the channel.
void kifSetHeapMapping(uint32_t start);
void kifAwaitRequest(uint32_t* message_slot); // waits until the slot holds the kernel's address of a request
void kifRequestDone();

// Waits until the kernel has carried the request out. Returns -1 when there is no kernel thread to do it.
int kifAppRequest(kernel::FileRequest* request);
struct RequestSemaphores {
    const void *ready, *request, *response;
};
RequestSemaphores kifSemaphores();

} // namespace vireo
