#include "platform/stack_trace.h"

#include "board/kernel/console.h"
#include "board/kernel/debugger.h"
#include "board/kernel/kernel.h"

#include <cstdlib>
#include <string>

namespace vireo {

using kernel::printConsole;

static bool showTrace(int thread) {
    kernel::ThreadInfo info;
    if (!kernel::threadInfo(thread, info)) return false;
    printConsole("%s %s (tid=%d, process=%d): limit=0x%08zx\n", "Kernel", info.name, thread, 0,
                 info.stack_base - info.stack_size);
    const std::string trace = kernel::backtraceOf(thread);
    kernel::writeConsole(trace.data(), trace.size());
    return true;
}

void ezt_show_strace(const char* text) {
    const long thread = std::abs(std::strtol(text, nullptr, 10));
    if (thread == 0)
        printConsole("syntax : tt <process id> or tt -<thread id>\n");
    else if (!showTrace(static_cast<int>(thread)))
        printConsole(*text == '-' ? "Bad thread ID \n" : "Bad process ID \n");
}

void showAllStackTraces() {
    for (int thread = 0; thread < kernel::max_threads; ++thread)
        showTrace(thread);
}

int ezt_cmd_show_trace() {
    long thread;
    if (kernel::askDebugger("thread", thread) && !showTrace(static_cast<int>(thread)))
        printConsole("Bad thread ID \n");
    return 0;
}

} // namespace vireo
