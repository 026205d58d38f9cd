#pragma once

// The inside of the task library: what the platform keeps for each task. Records live in one table, a place for each of the
// kernel's threads, and are never freed: whoever comes with an old id finds that it is no longer the record's.

#include "board/kernel/kernel.h"
#include "platform/semaphore.h"
#include "platform/task.h"

#include <memory>

namespace vireo {

inline constexpr int stdin_number = 0, stdout_number = 1, stderr_number = 2, standard_descriptors = 3;

struct Task {
    TaskId id = 0; // 0: the place is free
    int thread = -1;
    bool foreign = false; // a thread that `taskSpawn` did not make
    char name[32] = "";
    int priority = 0, options = 0, stack_size = 0;
    std::unique_ptr<TaskBody> body;

    int locks = 0, interrupt_locks = 0;
    int released_locks = 0; // for `taskRelock`
    int safe = 0;           // levels of `taskSafe`

    // The semaphore that the task is inside `semTake` for, until the task sees how that went. Null again means that it was
    // deleted meanwhile.
    Semaphore* pending = nullptr;
    bool granted = false; // it was given to the task
    int mutexes_held = 0;

    bool ending = false, ends_when_unsafe = false;
    kernel::Semaphore ended{0}; // who deletes the task waits here

    intptr_t return_value = 0;
    int standard[standard_descriptors] = {stdin_number, stdout_number, stderr_number};
};

Task& currentTask();            // also for threads that are no tasks, and in interrupt handlers
Task* findTask(TaskId id);      // 0: the caller; null when there is no such task
Task* taskOfThread(int thread); // null when the thread has no record

template<class Action>
void forEachTask(Action action) {
    for (int thread = 0; thread < kernel::max_threads; ++thread)
        if (Task* task = taskOfThread(thread)) action(*task);
}

void startTaskDeletion(); // the task "TDelete", once
void runTaskHooks(bool create, TaskId id);
void forgetTask(Task& task); // what the semaphores know of it; it runs no more

} // namespace vireo
