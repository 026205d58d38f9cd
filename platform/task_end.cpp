// How tasks end. The task "TDelete" ends them all, so that one can end itself, and an end that was asked for comes even
// when the asker is gone.

#include "platform/errors.h"
#include "platform/io.h"
#include "platform/kernel_layer.h"
#include "platform/task_record.h"
#include "platform/utility_queue.h"

#include <cstring>
#include <vector>

namespace vireo {

namespace {

std::vector<TaskHook> createHookList, deleteHookList;

int removeHook(std::vector<TaskHook>& hooks, TaskHook hook) {
    return std::erase(hooks, hook) > 0 ? 0 : -1;
}

UThreadInfo* taskDeleteInfo = nullptr;
constexpr int deletions_queued = 100, delete_priority = 20, delete_stack = 0x2000;

void endThread(Task& task) {
    kernel::ThreadInfo info;
    // One that is outside may still use what its body holds; the body goes with the next use of the record then.
    const bool outside = kernel::threadInfo(task.thread, info) && !std::strcmp(info.state, "OUTSIDE");
    eztTaskDelete(task.thread);
    forgetTask(task);
    task.id = 0;
    if (!outside) task.body = nullptr;
    while (task.ended.firstWaiter() >= 0)
        task.ended.signal();
}

void taskDeleteUtility(const intptr_t* entry) {
    Task* task = findTask(static_cast<TaskId>(entry[0]));
    if (!task) return;
    if (task->safe > 0)
        task->ends_when_unsafe = true;
    else
        endThread(*task);
}

void queueDeletion(const Task& task) {
    while (utilityProducer(taskDeleteInfo, {task.id}) != 0) {
        printf("Task Delete Overflow, %x %d, suspending...\n", static_cast<unsigned>(task.id), task.thread);
        taskSuspend(0);
    }
}

[[noreturn]] void waitForTheEnd() {
    while (true)
        taskSuspend(0); // a resume that was kept lets one of them return
}

} // namespace

void startTaskDeletion() {
    if (taskDeleteInfo) return;
    taskDeleteInfo = utilityInit(taskDeleteUtility, deletions_queued, 1);
    taskSpawn("TDelete", delete_priority, 0, delete_stack, utilityConsumer, taskDeleteInfo);
}

int taskDelete(TaskId id) {
    Task* task = id == -1 ? nullptr : findTask(id);
    if (!task || task->thread <= 0) { // thread 0 is the host's own
        return fail(error_no_such_process);
    }
    startTaskDeletion();
    id = task->id;
    const bool is_self = task == &currentTask();
    if (is_self) task->safe = 0;
    if (!task->ending) {
        task->ending = true;
        runTaskHooks(false, id);
        if (!findTask(id)) return 0; // it went while the hooks ran
    }
    if (!is_self) taskLock(); // so that it cannot end between the request and the wait
    queueDeletion(*task);
    if (is_self) waitForTheEnd();
    task->ended.wait();
    taskUnlock();
    return 0;
}

void exit(int) {
    taskDelete(0);
    waitForTheEnd();
}

int taskSafe() {
    ++currentTask().safe;
    return 0;
}

int taskUnsafe() {
    Task& task = currentTask();
    if (task.safe == 0) {
        printf("Task Unsafe ERROR, suspending...\n");
        return 0;
    }
    if (--task.safe == 0 && task.ends_when_unsafe) {
        queueDeletion(task);
        waitForTheEnd();
    }
    return 0;
}

// ---------------------------------------------------------------------------------------------------------- hooks

void runTaskHooks(bool create, TaskId id) {
    const std::vector<TaskHook> hooks =
        create ? createHookList : deleteHookList; // a hook may add or remove some
    for (TaskHook hook : hooks)
        hook(id);
}

int taskCreateHookAdd(TaskHook hook) {
    createHookList.push_back(hook);
    return 0;
}
int taskCreateHookDelete(TaskHook hook) {
    return removeHook(createHookList, hook);
}
int taskDeleteHookAdd(TaskHook hook) {
    deleteHookList.insert(deleteHookList.begin(), hook);
    return 0;
}
int taskDeleteHookDelete(TaskHook hook) {
    return removeHook(deleteHookList, hook);
}

} // namespace vireo
