#include "board/kernel/console.h"
#include "board/kernel/kernel.h"
#include "platform/console.h"
#include "platform/task.h"

#include <algorithm>

namespace vireo {

bool inputFromSkdb = false;

static char ring[1000];
static int ring_first = 0, ring_count = 0;
static kernel::Semaphore ring_filled;

int consoleAddToConsoleBuffer(const char* text, int length) {
    const int size = sizeof ring;
    const int taken = std::clamp(length, 0, size - ring_count);
    for (int i = 0; i < taken; ++i)
        ring[(ring_first + ring_count++) % size] = text[i];
    if (taken > 0 && ring_filled.count() <= 0) ring_filled.signal();
    return taken;
}

static int consoleInApp(char* buffer, int count) {
    while (ring_count == 0) {
        const int had_lock = taskReleaseLock();
        ring_filled.wait();
        if (had_lock) taskRelock();
    }
    const int taken = std::min(count, ring_count), size = sizeof ring;
    for (int i = 0; i < taken; ++i)
        buffer[i] = ring[(ring_first + i) % size];
    ring_first = (ring_first + taken) % size;
    ring_count -= taken;
    return taken;
}

static int consoleInSkdb(char* buffer, int count) {
    for (int i = 0; i < count; ++i) {
        const int character = kernel::readConsole();
        if (character == kernel::console_closed) return i;
        buffer[i] = static_cast<char>(character);
    }
    return count;
}

int eztConsoleIn(void* buffer, int count) {
    if (count <= 0) return 0;
    return (inputFromSkdb ? consoleInSkdb : consoleInApp)(static_cast<char*>(buffer), count);
}

} // namespace vireo
