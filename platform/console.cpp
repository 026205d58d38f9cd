#include "platform/console.h"

#include "board/kernel/console.h"

#include <algorithm>
#include <cstddef>

namespace vireo {

// The kernel's line never waits, so this needs no lock to keep the output of tasks apart.
int eztConsoleOut(const void* buffer, int count) {
    kernel::writeConsole(static_cast<const char*>(buffer), static_cast<size_t>(std::max(count, 0)));
    return count;
}

} // namespace vireo
