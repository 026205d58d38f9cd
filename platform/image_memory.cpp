// Where the image lies in memory, and the heap that it asks the kernel for.

#include "board/kernel/console.h"
#include "board/kernel/memory.h"
#include "platform/heap.h"
#include "platform/image.h"
#include "platform/io.h"

#include <cstring>

// Set by the linker.
extern "C" const char __executable_start[], etext[], edata[], __bss_start[], end[];
extern "C" const char __data_start[] __attribute__((weak));

namespace vireo {

const ImageSection image_text{__executable_start, etext}, image_data{__data_start, edata},
    image_bss{__bss_start, end};

static size_t imageSize() {
    return image_text.size() + image_data.size() + image_bss.size();
}

void print_text_start() {
    printf("\nkediface_install: text_start(%p)\n", static_cast<const void*>(image_text.start));
    printf("kediface_install: data_start(%p)\n", static_cast<const void*>(image_data.start));
    printf("kediface_install: bss_start(%p)\n\n", static_cast<const void*>(image_bss.start));
}

int ztilibMemInit() {
    constexpr size_t step = 1 << 20, least = 0x01980000;
    const auto ask = [](const char* how, size_t size) {
        printf("%s eztMemoryAllocate( 0x%zx, 0x%x )\n", how, size, 1);
        return startHeap(size);
    };
    size_t size = kernel::card_memory_size;
    bool granted = ask("ztilibMemInit:", size);
    while (!granted && size - step >= least)
        granted = ask("calling", size -= step);
    printf("ztilibMemInit: eztMemoryAllocate, rv(%p)\n", heapStart());
    if (granted) return 0;
    printf("ztilibMemInit: Memory Allocation Error!\n");
    ztilibMemShow();
    return -1;
}

static void showSize(const char* name, size_t size) {
    printf("%s0x%zx, (0x%zxKB), (%zuKB)\n", name, size, size >> 10, size >> 10);
}

void ztilibMemShow() {
    const size_t heap = heapStart() ? heapUse().total : 0;
    const auto showSection = [](const char* name, const ImageSection& section) {
        printf(".%s:%*s%p\n", name, static_cast<int>(11 - std::strlen(name)), "",
               static_cast<const void*>(section.start));
        printf(".%s size:%*s0x%zx\n", name, static_cast<int>(6 - std::strlen(name)), "", section.size());
    };
    printf("ZTILib RAM Usage\n");
    printf("----------------\n");
    showSection("text", image_text);
    showSection("data", image_data);
    showSection("bss", image_bss);
    showSize("image_size:  ", imageSize());
    showSize("heap_size:   ", heap);
    printf("heap_begin:  %p\n", heapStart());
    printf("heap_end:    %p\n", static_cast<void*>(static_cast<char*>(heapStart()) + heap));
    showSize("total_size:  ", imageSize() + heap);
}

} // namespace vireo
