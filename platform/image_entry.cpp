#include "board/kernel/console.h"
#include "board/kernel/debugger.h"
#include "platform/console.h"
#include "platform/debug_console.h"
#include "platform/errors.h"
#include "platform/heap.h"
#include "platform/image.h"
#include "platform/kernel_files.h"
#include "platform/stack_trace.h"

#include <cstring>

namespace vireo {

using kernel::printConsole;

// ------------------------------------------------------------------------------------------------ entry points

static int nothingToDo() {
    return 0;
}

static int kediface_read() {
    printConsole("kediface_read: ENTRY\n");
    return 0;
}
static int kediface_write() {
    printConsole("kediface_write: ENTRY\n");
    return 0;
}
static int kediface_select() {
    printConsole("kediface_select: ENTRY\n");
    return 0;
}

static int kediface_install() {
    print_text_start();
    const RequestSemaphores semaphores = kifSemaphores();
    printConsole("kediface_install: semKifAppReady(%p), semKifAppReq(%p), semKifAppResp(%p)\n",
                 semaphores.ready, semaphores.request, semaphores.response);
    return 0;
}

static int kediface_ioctl(intptr_t, intptr_t, int command, intptr_t argument) {
    auto* word = reinterpret_cast<uint32_t*>(argument);
    switch (command) {
    case kernel::image_idle:
    case kernel::image_last_command:
        return 0;
    case kernel::image_heap_start:
        *word = heapWord(heapStart());
        return 0;
    case kernel::image_heap_size:
        *word = heapStart() ? static_cast<uint32_t>(heapUse().total) : 0;
        return 0;
    case kernel::image_heap_mapping:
        kifSetHeapMapping(*word);
        printConsole("kediface_ioctl: kernel heap app mapping starts at (0x%x)\n", *word);
        return 0;
    case kernel::image_start:
        return eztStartup(0, 0, 0, 0);
    case kernel::image_await_request:
        kifAwaitRequest(word);
        return 0;
    case kernel::image_request_done:
        kifRequestDone();
        return 0;
    case kernel::image_console_input: {
        const char* text = reinterpret_cast<const char*>(argument);
        consoleAddToConsoleBuffer(text, static_cast<int>(std::strlen(text)));
        return 0;
    }
    default:
        printConsole("kediface_ioctl: Unsupported ioctl cmd(0x%x)\n", static_cast<unsigned>(command));
        return fail(error_io);
    }
}

const kernel::EntryPoints entry_points{
    .open = nothingToDo,
    .close = nothingToDo,
    .read = kediface_read,
    .write = kediface_write,
    .select = kediface_select,
    .ioctl = kediface_ioctl,
    .install = kediface_install,
    .uninstall = nothingToDo,
};

// ---------------------------------------------------------------------------------------------------- starting

static const struct {
    int (*handler)();
    const char* description;
    char letter;
} pCallbacks[] = {
    {ezt_cmd_show_trace, "Attempt to Hook normal Stack Trace", 't'},
    {ezt_cmd_show_trace, "Stack trace hook for ZTI threads", 'X'},
    {ezt_cmd_ksh, "K Shell Hook", 'K'},
};

static void ezt_install_stack_trace() {
    printConsole("Installing skdb hooks...\n");
    for (const auto& [handler, description, letter] : pCallbacks) {
        printConsole("SKDB command: %c -- %s\n", letter, description);
        kernel::installDebuggerCommand(letter, description, handler);
    }
}

static void printHook() {
    printConsole("ZTI2 SKDB debug hook, address %p. In SKDB, type: = %p\n",
                 reinterpret_cast<const void*>(&dbg_console_hook),
                 reinterpret_cast<const void*>(&dbg_console_hook));
}

int eztStartup(int callback, int parameter, int cold_reset, int capabilities) {
    printConsole("eztStartup: callback(0x%x), parm(0x%x), coldReset(0x%x), capabilities(0x%x)\n",
                 static_cast<unsigned>(callback), static_cast<unsigned>(parameter),
                 static_cast<unsigned>(cold_reset), static_cast<unsigned>(capabilities));
    ezt_install_stack_trace();
    printHook();
    printHook();
    const int result = vslLaunch();
    if (result != 0) printConsole("eztStartup: vslLaunch() failed\n");
    printHook();
    printConsole("eztStartup: Completed, exit\n");
    return result;
}

void call_ctors(const ConstructorList& list) {
    int count = list.count;
    if (count == count_them) {
        printConsole("CTORS: nptrs == -1\n");
        for (count = 0; list.routines[count]; ++count)
            printConsole("CTORS: Counting  __CTOR_LIST__[nptrs + 1](%p), nptrs(0x%x)\n",
                         reinterpret_cast<const void*>(list.routines[count]), static_cast<unsigned>(count));
    }
    printConsole("CTORS: __CTOR_LIST__(%p), nptrs(0x%x)\n", static_cast<const void*>(list.routines),
                 static_cast<unsigned>(count));
    while (count > 0)
        list.routines[--count]();
}

int eztLaunch() {
    printConsole("eztLaunch: Entry\n");
    printConsole("eztLaunch: Calling CTORS\n");
    call_ctors(image_constructors);
    printConsole("eztLaunch: After CTORS\n");
    return 0;
}

} // namespace vireo
