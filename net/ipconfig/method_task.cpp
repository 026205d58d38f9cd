#include "net/ipconfig/method_task.h"

namespace vireo {

static constexpr int patience_seconds = 5;

int MethodTask::start(void (*body)()) {
    if (runs_) return -1;
    if (!wake_) wake_ = semBCreate(0, 0);
    if (!done_) done_ = semBCreate(0, 0);
    while (semTake(wake_, 0) == 0 || semTake(done_, 0) == 0) {
    } // of an earlier run
    body_ = body;
    stopping_ = false;
    runs_ = true;
    if (taskSpawn(name_, 70, 0, 16384, run, this) != -1) return 0;
    runs_ = false;
    return -1;
}

void MethodTask::run(MethodTask* task) {
    task->id_ = taskIdSelf();
    task->body_();
    task->runs_ = false;
    semGive(task->done_);
}

int MethodTask::stop() {
    if (!runs_ || stopping_) return 0;
    stopping_ = true;
    semGive(wake_);
    if (taskIdSelf() != id_) semTake(done_, patience_seconds * sysClkRateGet());
    return 0;
}

bool MethodTask::pause(int ticks) {
    if (!stopping_) semTake(wake_, ticks);
    return !stopping_;
}

} // namespace vireo
