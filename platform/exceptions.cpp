#include "platform/exceptions.h"

#include "platform/task_record.h"

namespace vireo {

static ExceptionHandler exception_handler = nullptr;

void lmArchExcHookAdd(ExceptionHandler handler) {
    exception_handler = handler;
    kernel::setExceptionHook([](int thread, int vector, const void* address) {
        const Task* task = taskOfThread(thread);
        if (!task || task->foreign) return false;
        exception_handler(task->id, vector, address);
        return true;
    });
}

std::string callsOf(TaskId id) {
    const Task* task = findTask(id);
    return task ? kernel::backtraceOf(task->thread) : "";
}

const void* stackPointerOf(TaskId id) {
    const Task* task = findTask(id);
    kernel::ThreadInfo info;
    if (!task || !kernel::threadInfo(task->thread, info)) return nullptr;
    return reinterpret_cast<const void*>(info.stack_pointer);
}

} // namespace vireo
