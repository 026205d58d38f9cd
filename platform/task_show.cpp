// What tasks keep for themselves, and the console's views of them all.

#include "platform/errors.h"
#include "platform/io.h"
#include "platform/kernel_layer.h"
#include "platform/task_record.h"

#include <cstring>
#include <string>

namespace vireo {

// --------------------------------------------------------------------------------------------------- per-task data

int errnoGet() {
    return errno;
}

int errnoSet(int value) {
    errno = value;
    return 0;
}

static int* errnoOf(TaskId id) {
    const Task* task = findTask(id);
    kernel::ThreadInfo info;
    return task && kernel::threadInfo(task->thread, info) ? info.error_number : nullptr;
}

int errnoOfTaskGet(TaskId id) {
    const int* number = errnoOf(id);
    return number ? *number : -1;
}

int errnoOfTaskSet(TaskId id, int value) {
    int* number = errnoOf(id);
    if (!number) return -1;
    *number = value;
    return 0;
}

void perror(const char* text) {
    printf("errno(0x%x):%s\n", static_cast<unsigned>(errno), text);
}

void printErrno(int value) {
    printf("printErrno: errno(0x%x)\n", static_cast<unsigned>(value));
}

void taskSetReturnValue(intptr_t value) {
    currentTask().return_value = value;
}
intptr_t taskGetReturnValue() {
    return currentTask().return_value;
}

// ------------------------------------------------------------------------------------------------------- the tables

namespace {

// The tables are as wide as the card's own words: of an address they show the lower half.
unsigned word(uintptr_t address) {
    return static_cast<unsigned>(address);
}
unsigned word(const void* address) {
    return word(reinterpret_cast<uintptr_t>(address));
}

std::string column(const char* text, size_t width) {
    std::string padded = text;
    padded.resize(width, ' ');
    return padded;
}

template<class Line>
void forEachThread(Line line) {
    forEachTask([&](const Task& task) {
        kernel::ThreadInfo info;
        if (kernel::threadInfo(task.thread, info)) line(task, info);
    });
}

void rule(size_t length) {
    printf("%s\n", std::string(length, '-').c_str());
}

} // namespace

bool isAnyTaskSuspended() {
    bool found = false;
    forEachThread(
        [&](const Task&, const kernel::ThreadInfo& info) { found |= !std::strcmp(info.state, "SUSPEND"); });
    return found;
}

void i() {
    printf("NAME       ENTRY    TCB      TID   PRI   STATUS   WAIT     WAIT_ID  PC       SB       SP       "
           "ERRNO    "
           "OSERR \n");
    rule(105);
    forEachThread([](const Task& task, const kernel::ThreadInfo& info) {
        const int error = *info.error_number;
        const void* entry = task.body ? task.body->entry() : nullptr;
        printf("%.10s %08x %08x %05d %05d %.8s %.8s %08x %08x %08x %08x %08x %05d\n",
               column(task.name, 10).c_str(), word(entry), static_cast<unsigned>(task.id), task.thread,
               task.priority, column(info.state, 8).c_str(), column(info.waits_for ? "SEM" : "", 8).c_str(),
               word(info.waits_for), word(info.program_counter), word(info.stack_base),
               word(info.stack_pointer), static_cast<unsigned>(error), error);
    });
    const Task& self = currentTask();
    printf("Current TID address(0x%x), Current TID(0x%x)\n", static_cast<unsigned>(self.id),
           static_cast<unsigned>(self.thread));
}

void stack() {
    printf("NAME       TCB      TID      BASE     PTR      SIZE     HIGHWTR  MAXSIZE  RMAXSIZE\n");
    rule(82);
    forEachThread([](const Task& task, const kernel::ThreadInfo& info) {
        printf("%.10s %08x %08d %08x %08x %08x %08x %08x %08x\n", column(task.name, 10).c_str(),
               static_cast<unsigned>(task.id), task.thread, word(info.stack_base), word(info.stack_pointer),
               word(info.stack_size), word(info.stack_base - info.stack_used_most), word(info.stack_used_most),
               static_cast<unsigned>(task.stack_size));
    });
}

static void printTbl() {
    forEachTask([](const Task& task) {
        printf("tcb(0x%x), tid(0x%x), name(%s)\n", static_cast<unsigned>(task.id),
               static_cast<unsigned>(task.thread), task.name);
    });
}

void taskShow(TaskId id, int level) {
    printTbl();
    if (const Task* task = findTask(id)) eztTaskShow(task->thread, level);
}

void eztTaskShow(int thread, int level) {
    printf("eztTaskShow: slevel = %d\n", static_cast<int>(kernel::lockState()));
    kernel::ThreadInfo info;
    if (level == 2) {
        printTbl();
        i();
    } else if (kernel::threadInfo(thread, info)) {
        int priority = 0;
        eztTaskPriorityGet(thread, &priority);
        printf("%s (%08x): %s, priority %d, stack %zu bytes at 0x%zx, errno 0x%x\n", info.name,
               static_cast<unsigned>(thread), info.state, priority, info.stack_size,
               info.stack_base - info.stack_size, static_cast<unsigned>(*info.error_number));
    }
}

} // namespace vireo
