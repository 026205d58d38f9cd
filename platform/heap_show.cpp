#include "platform/arena.h"
#include "platform/heap.h"
#include "platform/io.h"

#include <algorithm>

namespace vireo {

// Neighbouring blocks of one size are one line: a heap holds thousands of them.
static void showBlocks(const Arena& heap) {
    struct Run {
        const void* start;
        size_t size;
        int count;
        bool free;
    } run{};
    const auto print = [&] {
        if (run.count)
            printf("  %p %5d x %8zu %s\n", run.start, run.count, run.size, run.free ? "free" : "in use");
    };
    heap.forEach([&](const void* block, size_t size, bool free) {
        if (run.count && run.size == size && run.free == free) {
            ++run.count;
            return;
        }
        print();
        run = {block, size, 1, free};
    });
    print();
}

int memShow(int level) {
    const Arena& heap = heapArena();
    size_t blocks = 0, free_blocks = 0, largest = 0;
    heap.forEach([&](const void*, size_t size, bool free) {
        ++(free ? free_blocks : blocks);
        if (free) largest = std::max(largest, size);
    });
    const size_t free = heap.total() - heap.allocated();
    printf("in use:       %9zu bytes in %zu blocks\n", heap.allocated(), blocks);
    printf("free:         %9zu bytes in %zu blocks, the largest %zu\n", free, free_blocks, largest);
    printf("ever in use:  %9zu bytes\n", heap.everAllocated());
    if (level > 0) showBlocks(heap);
    return 0;
}

} // namespace vireo
