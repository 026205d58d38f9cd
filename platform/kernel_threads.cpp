#include "board/kernel/memory.h"
#include "platform/heap.h"
#include "platform/io.h"
#include "platform/kernel_layer.h"

#include <algorithm>

namespace vireo {

// ------------------------------------------------------------------------------------------------- priorities

namespace {

struct Level {
    int last_priority, level, first_priority;
};
// `first_priority` is what a level is read back as.
constexpr Level levels[] = {{49, 24, 0},   {50, 23, 50},   {59, 22, 51},  {60, 21, 60}, {65, 20, 61},
                            {68, 19, 66},  {69, 18, 69},   {70, 17, 70},  {71, 16, 71}, {75, 15, 72},
                            {100, 14, 76}, {150, 13, 101}, {255, 12, 151}};

constexpr int longest_delay = 0x70000000;

} // namespace

int mapVireoPriority(int priority) {
    if (priority > 0)
        for (const Level& row : levels)
            if (priority <= row.last_priority) return row.level;
    return kernel::lowest_level;
}

int mapKedPriority(int level) {
    for (const Level& row : levels)
        if (row.level == level) return row.first_priority;
    printf("mapKedPriority: kedPriority(0x%x) not found in table\n", static_cast<unsigned>(level));
    return -1;
}

// ---------------------------------------------------------------------------------------------------- threads

int eztTaskSpawn(const char* name, int priority, int, void (*entry)(void*), int stack_size, void* argument) {
    const int thread = kernel::createThread({.name = name,
                                             .level = mapVireoPriority(priority),
                                             .stack = static_cast<size_t>(std::max(stack_size, 0)),
                                             .entry = entry,
                                             .argument = argument});
    if (thread >= 0) return thread;
    printf("eztTaskSpawn: ststart() returned error (%d)\n", -thread);
    return -1;
}

int eztTaskDelete(int thread) {
    if (thread < 0 || thread >= kernel::max_threads) return -1;
    if (kernel::removeThread(thread)) return 0;
    printf("stremove called on dead thread (%d)\n", thread);
    return -1;
}

int eztTaskPrioritySet(int thread, int priority) {
    return kernel::setLevel(thread, mapVireoPriority(priority)) ? 0 : -1;
}

int eztTaskPriorityGet(int thread, int* priority) {
    const int level = kernel::level(thread);
    if (level < 0) return -1;
    *priority = mapKedPriority(level);
    return 0;
}

int eztTaskSuspend(int thread) {
    if (kernel::suspend(thread == 0 ? kernel::self() : thread)) return 0;
    printf("eztTaskSuspend: Error invalid tid %d\n", thread);
    return -1;
}

int eztTaskResume(int thread) {
    if (kernel::resume(thread)) return 0;
    printf("eztTaskResume: Error invalid tid %d\n", thread);
    return -1;
}

int eztTaskDelay(int ticks) {
    kernel::sleep(ticks < 0 ? longest_delay : std::min(ticks, longest_delay));
    return 0;
}

int eztTaskLock(kernel::Lock* before) {
    *before = kernel::setLock(std::max(kernel::lockState(), kernel::Lock::dispatch));
    return 0;
}

int eztTaskUnlock(const kernel::Lock* before) {
    kernel::setLock(*before);
    return 0;
}

// --------------------------------------------------------------------------------------- memory and the cache

void* eztMemoryAllocate(size_t size, int) {
    return kernel::allocateContiguous(size);
}

// The simulated devices read the same memory as the tasks: there is no cache between them.
int eztMemFlush(const void*, size_t) {
    return 0;
}
int eztMemInvalidate(const void*, size_t) {
    return 0;
}
int eztMemGetCacheLineSize() {
    return 32;
}

void* cacheDmaMalloc(size_t size) {
    return malloc(size);
}
void cacheDmaFree(void* block) {
    free(block);
}

} // namespace vireo
