#pragma once

// The resident kernel in the system's own terms: its priorities, a table of kernel semaphores, the PCI bus, memory that
// devices can reach, and what the console shows of threads. Services use tasks and semaphores (platform/task.h,
// platform/semaphore.h) instead, which stand on this.

#include "board/kernel/kernel.h"

#include <cstddef>
#include <cstdint>

namespace vireo {

// ------------------------------------------------------------------------------------------------- priorities

// The system counts from 0 to 255, 1 being the most urgent and 0 the least; the kernel has levels, the highest runs first.
inline constexpr int lowest_task_level = 12; // of priorities other than 0
int mapVireoPriority(int priority);
int mapKedPriority(int level); // the first priority of that level, or -1

// ------------------------------------------------------------------------------------------------- semaphores

inline constexpr int most_kernel_semaphores = 3000;
inline constexpr int ezt_timed_out = -20;

kernel::Semaphore* eztSemCreate(int initial); // a count, or Semaphore::unlocked_mutex; null when all are in use
int eztSemDestroy(kernel::Semaphore* semaphore);
int eztSemTake(kernel::Semaphore* semaphore, int ticks); // 0, ezt_timed_out or -1; negative ticks wait for ever
int eztSemGive(kernel::Semaphore* semaphore);            // never raises a count above 1
void eztSemShow(const kernel::Semaphore* semaphore);

// ---------------------------------------------------------------------------------------------------- threads

// Creates a thread that runs nothing before `kernel::releaseThread`. Returns its kernel id, or -1.
int eztTaskSpawn(const char* name, int priority, int options, void (*entry)(void*), int stack_size,
                 void* argument);
int eztTaskDelete(int thread);
int eztTaskPrioritySet(int thread, int priority);
int eztTaskPriorityGet(int thread, int* priority);
int eztTaskSuspend(int thread); // 0: the caller
int eztTaskResume(int thread);
int eztTaskDelay(int ticks); // 0 yields
int eztTaskLock(kernel::Lock* before);
int eztTaskUnlock(const kernel::Lock* before);
void eztTaskShow(int thread, int level);

// --------------------------------------------------------------------------------------- memory and the cache

void* eztMemoryAllocate(size_t size, int flag); // contiguous; null when there is no such piece
int eztMemFlush(const void* address, size_t length);
int eztMemInvalidate(const void* address, size_t length);
int eztMemGetCacheLineSize();
void* cacheDmaMalloc(size_t size); // memory that devices can read and write; null when there is none
void cacheDmaFree(void* block);

// ---------------------------------------------------------------------------------------------------- the bus

// 0 and the device's bus number, or -1 when there is no such device. All other functions take that bus number.
int pciFindDevice(int vendor, int device, int index, int* bus, int* device_number, int* function);
uint32_t pciGetBaseAddress(int bus, int bar);
int pciGetVector(int bus);
int pciConfigInByte(int bus, int device_number, int function, int offset, uint8_t* value);
int pciConfigInWord(int bus, int device_number, int function, int offset, uint16_t* value);
int pciConfigInLong(int bus, int device_number, int function, int offset, uint32_t* value);
int pciConfigOutByte(int bus, int device_number, int function, int offset, uint8_t value);
int pciConfigOutWord(int bus, int device_number, int function, int offset, uint16_t value);
int pciConfigOutLong(int bus, int device_number, int function, int offset, uint32_t value);

} // namespace vireo
