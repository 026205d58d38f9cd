// Tasks come and go here: the table, creation, identity, the locks, priorities. How they end: task_end.cpp.

#include "platform/errors.h"
#include "platform/io.h"
#include "platform/kernel_layer.h"
#include "platform/report.h"
#include "platform/task_record.h"

#include <algorithm>
#include <cassert>
#include <cstdio>
#include <cstring>

namespace vireo {

namespace {

// An id is the record's place with the number of its use, so it is never 0 and not used again soon.
constexpr int place_bits = 9, uses = 1 << 21;
static_assert(kernel::max_threads <= 1 << place_bits);

Task pTaskTable[kernel::max_threads];
int times_used[kernel::max_threads];
Task EarlyExternalTcb; // stands for host threads that the kernel does not know

Task& enter(int thread, const char* name, bool foreign) {
    Task& task = pTaskTable[thread];
    int& use = times_used[thread];
    use = use % (uses - 1) + 1;
    task.~Task();
    new (&task) Task;
    task.id = use << place_bits | thread;
    task.thread = thread;
    task.foreign = foreign;
    std::snprintf(task.name, sizeof task.name, "%s", name);
    for (int number = 0; number < standard_descriptors; ++number)
        task.standard[number] = ioGlobalStdGet(number);
    return task;
}

Task& adoptThread() {
    const int thread = kernel::self();
    if (thread < 0) {
        EarlyExternalTcb.id = -1;
        return EarlyExternalTcb;
    }
    Task& task = enter(thread, "nonZTILibTask", true);
    kernel::ownWord() = &task;
    const int level = kernel::level(thread);
    task.priority = level < lowest_task_level ? 0 : mapKedPriority(level);
    return task;
}

void taskInitTask(void*) {
    Task& task = pTaskTable[kernel::self()];
    kernel::ownWord() = &task;
    task.body->run();
    taskDelete(task.id);
}

void applyLocks(const Task& task) {
    kernel::setLock(task.interrupt_locks > 0 ? kernel::Lock::processor
                    : task.locks > 0         ? kernel::Lock::dispatch
                                             : kernel::Lock::open);
}

} // namespace

// ------------------------------------------------------------------------------------------------------ records

Task& currentTask() {
    void* const own = kernel::self() >= 0 ? kernel::ownWord() : nullptr;
    return own ? *static_cast<Task*>(own) : adoptThread();
}

Task* taskOfThread(int thread) {
    if (thread < 0 || thread >= kernel::max_threads) return nullptr;
    Task& task = pTaskTable[thread];
    if (task.foreign && !kernel::exists(thread)) task.id = 0;
    return task.id ? &task : nullptr;
}

Task* findTask(TaskId id) {
    if (id == 0) return &currentTask();
    Task* task = id < 0 ? nullptr : taskOfThread(id & ((1 << place_bits) - 1));
    return task && task->id == id ? task : nullptr;
}

// ----------------------------------------------------------------------------------------- creation and identity

TaskId taskSpawnBody(const char* name, int priority, int options, int stack_size,
                     std::unique_ptr<TaskBody> body) {
    static unsigned u_name = 0;
    char own_name[16];
    if (!name) {
        std::snprintf(own_name, sizeof own_name, "task%u", u_name++);
        name = own_name;
        if (u_name > 65536) u_name = 0;
    }
    const int thread = eztTaskSpawn(name, priority, options, taskInitTask, stack_size, nullptr);
    if (thread < 0) {
        printf("taskSpawn: eztTaskSpawn Failed!\n");
        return -1;
    }
    Task& task = enter(thread, name, false);
    task.priority = priority;
    task.options = options;
    task.stack_size = stack_size;
    task.body = std::move(body);
    const TaskId id = task.id;
    runTaskHooks(true, id);
    if (findTask(id)) kernel::releaseThread(thread); // a hook may have deleted it
    return id;
}

TaskId taskIdSelf() {
    return currentTask().id;
}
TaskId taskGetIdCurrent() {
    return taskIdSelf();
}

const char* taskName(TaskId id) {
    const Task* task = findTask(id);
    return task ? task->name : nullptr;
}

TaskId taskNameToId(const char* name) {
    for (int thread = 0; thread < kernel::max_threads; ++thread) {
        const Task* task = taskOfThread(thread);
        if (task && std::strcmp(task->name, name) == 0) return task->id;
    }
    return -1;
}

int taskIdVerify(TaskId id) {
    return id != 0 && findTask(id) ? 0 : -1;
}

// ------------------------------------------------------------------------------------------------------ the locks

// The kernel lets a thread's lock go while it waits, and puts it back when it runs again.

int taskLock() {
    Task& task = currentTask();
    ++task.locks;
    applyLocks(task);
    return 0;
}

int taskUnlock() {
    Task& task = currentTask();
    if (task.locks == 0) {
        printf("taskUnlock() called without taskLock(), current tid=%d\n", task.thread);
        return -1;
    }
    --task.locks;
    applyLocks(task);
    return 0;
}

int taskReleaseLock() {
    Task& task = currentTask();
    if (task.locks == 0) {
        if (task.released_locks > 0) printf("ERROR: taskReleaseLock called twice!\n");
        return 0;
    }
    task.released_locks = std::exchange(task.locks, 0);
    applyLocks(task);
    return 1;
}

void taskRelock() {
    Task& task = currentTask();
    task.locks += std::exchange(task.released_locks, 0);
    applyLocks(task);
}

void taskLockHolder() {
    const Task& task = currentTask(); // another's lock is let go, or this one would not run
    if (task.locks > 0)
        printf("%x %d\n", static_cast<unsigned>(task.id), task.locks);
    else
        printf("Not locked\n");
}

int intLock() {
    Task& task = currentTask();
    const int before = task.interrupt_locks++;
    applyLocks(task);
    return before;
}

int intUnlock(int) {
    Task& task = currentTask();
    assert(task.interrupt_locks > 0);
    --task.interrupt_locks;
    applyLocks(task);
    return 0;
}

// ----------------------------------------------------------------------------------------------------- scheduling

int taskDelay(int ticks) {
    return eztTaskDelay(ticks);
}

int sleep(unsigned seconds) {
    return taskDelay(ticksIn(seconds));
}

int taskSuspend(TaskId id) {
    const Task* task = findTask(id);
    return task && kernel::suspend(task->thread) ? 0 : fail(error_no_such_process);
}

int taskResume(TaskId id) {
    const Task* task = findTask(id);
    return task && kernel::resume(task->thread) ? 0 : fail(error_no_such_process);
}

int taskPrioritySet(TaskId id, int priority) {
    Task* task = findTask(id);
    if (!task) return fail(error_no_such_process);
    task->priority = priority;
    return eztTaskPrioritySet(task->thread, priority);
}

int taskPriorityGet(TaskId id, int* priority) {
    const Task* task = findTask(id);
    if (!task) return fail(error_no_such_process);
    *priority = task->priority;
    return 0;
}

// --------------------------------------------------------------------------------------------- interrupts and time

namespace {

struct Handler {
    void (*routine)(intptr_t) = nullptr;
    intptr_t argument = 0;
};
Handler interrupt_handlers[kernel::max_interrupts];

// It runs in whichever task was there, whose `errno` is none of its business.
void runInterruptHandler(void* handler) {
    const int task_errno = errno;
    const auto& [routine, argument] = *static_cast<const Handler*>(handler);
    routine(argument);
    errno = task_errno;
}

} // namespace

int intConnect(int vector, void (*routine)(intptr_t), intptr_t argument) {
    if (vector < 0 || vector >= kernel::max_interrupts || !routine) return -1;
    interrupt_handlers[vector] = {routine, argument};
    return kernel::attachInterrupt(vector, runInterruptHandler, &interrupt_handlers[vector]) ? 0 : -1;
}

int intDisconnect(int vector) {
    return kernel::detachInterrupt(vector) ? 0 : -1;
}

bool intContext() {
    return kernel::inInterrupt();
}
int sysClkRateGet() {
    return kernel::ticks_per_second;
}
int ticksIn(int64_t seconds, int64_t microseconds) {
    constexpr int64_t longest = longest_wait, rate = kernel::ticks_per_second,
                      microseconds_per_second = 1'000'000;
    const int64_t ticks =
        std::clamp(seconds, -longest, longest) * rate + microseconds * rate / microseconds_per_second;
    return static_cast<int>(std::clamp(ticks, -longest, longest));
}
uint32_t tickGet() {
    return static_cast<uint32_t>(kernel::uptime());
}
uint64_t tick64Get() {
    return kernel::uptime();
}

} // namespace vireo
