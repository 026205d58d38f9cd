#include "board/kernel/image.h"

#include "board/kernel/debugger.h"
#include "board/kernel/kernel.h"
#include "board/kernel/memory.h"

#include <string>

namespace kernel {

static struct {
    const EntryPoints* image;
    DeviceFiles* files;
} service;

static int command(ImageCommand command, void* argument = nullptr) {
    return service.image->ioctl(0, 0, command, reinterpret_cast<intptr_t>(argument));
}

static void serveFileRequests(void*) {
    uint32_t heap = 0;
    while (command(image_heap_start, &heap) == 0 && heap == 0)
        sleep(1);
    uint32_t mapping = physical(cardMemory(heap, 1));
    command(image_heap_mapping, &mapping);

    uint32_t address = 0;
    while (command(image_await_request, &address) == 0) {
        if (void* memory = cardMemory(address, sizeof(FileRequest))) {
            auto& request = *static_cast<FileRequest*>(memory);
            // A change waits for the host's disk, and nobody else has to.
            if (service.files->changesStorage(request))
                outside([&] { service.files->carryOut(request); });
            else
                service.files->carryOut(request);
        }
        command(image_request_done);
    }
}

// What is typed for the application while the debugger has the line.
static int passLine() {
    std::string line = std::string(restOfDebuggerLine()) + '\n';
    return command(image_console_input, line.data());
}

bool runImage(const EntryPoints& image, DeviceFiles& files) {
    service = {&image, &files};
    if (image.install() != 0) return false;
    installDebuggerCommand('>', "Pass the rest of the line to the application", passLine);
    const int thread = createThread({.name = "files", .level = highest_level, .entry = serveFileRequests});
    if (thread < 0) return false;
    releaseThread(thread);
    setLevel(self(), highest_level); // none of the tasks that the image makes runs before it is through
    return command(image_start) == 0;
}

} // namespace kernel
