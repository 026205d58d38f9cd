#include "tests/support/platform/board_files.h"

#include "board/kernel/kernel.h"
#include "board/kernel/memory.h"
#include "platform/kernel_files.h"

#include <cassert>
#include <cstdlib>
#include <filesystem>

static void serve(void* device_files) {
    auto& files = *static_cast<kernel::DeviceFiles*>(device_files);
    static uint32_t address = 0;
    while (true) {
        vireo::kifAwaitRequest(&address);
        void* request = kernel::cardMemory(address, sizeof(kernel::FileRequest));
        files.carryOut(*static_cast<kernel::FileRequest*>(request));
        vireo::kifRequestDone();
    }
}

BoardFiles::BoardFiles() {
    char name[] = "/tmp/vireo-board-XXXXXX";
    folder_ = mkdtemp(name);
    static kernel::DeviceFiles files(folder_);
    [[maybe_unused]] const std::string problem = files.prepare();
    assert(problem.empty());
    const int thread = kernel::createThread(
        {.name = "files", .level = kernel::highest_level, .entry = serve, .argument = &files});
    assert(thread >= 0);
    kernel::releaseThread(thread);
}

BoardFiles::~BoardFiles() {
    std::filesystem::remove_all(folder_);
}
