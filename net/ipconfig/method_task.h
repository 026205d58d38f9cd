#pragma once

// The task of a method that looks for an address. It can be stopped at any moment: its waits end then, and
// `stop` returns when it has let go of its devices, or after a few seconds in any case.

#include "platform/semaphore.h"
#include "platform/task.h"

namespace vireo {

class MethodTask {
public:
    explicit MethodTask(const char* name) : name_(name) {}

    int start(void (*body)()); // 0, or -1 when it runs already or no task could be made
    int stop();                // 0; at once when the method itself asks for it
    bool running() const { return runs_; }

    // For the body:
    bool stopping() const { return stopping_; }
    bool pause(int ticks); // false when it is to stop

private:
    static void run(MethodTask* task);
    const char* name_;
    void (*body_)() = nullptr;
    TaskId id_ = -1;
    bool runs_ = false, stopping_ = false;
    Semaphore *wake_ = nullptr, *done_ = nullptr;
};

} // namespace vireo
