#include "net/drivers/port_task.h"

#include "net/drivers/port_control.h"

#include <utility>

namespace vireo {

bool PortTask::start(PortControl& port) {
    constexpr int priority = 60, stack_size = 8192;
    const auto entry = [](PortTask* self, PortControl* its_port) { self->run(*its_port); };
    wake_ = semBCreate(0, 0);
    turn_ = semMCreate(0);
    task_ = wake_ && turn_ ? taskSpawn("tFpPort", priority, 0, stack_size, +entry, this, &port) : -1;
    return task_ != -1;
}

void PortTask::stop() {
    if (task_ > 0) taskDelete(task_);
    for (Semaphore** semaphore : {&wake_, &turn_})
        if (*semaphore) semDelete(std::exchange(*semaphore, nullptr));
    task_ = 0;
}

void PortTask::queue(Work work) {
    uint32_t overtaken = 0; // what waits and would be undone anyway
    if (work & (restart | requested_restart)) overtaken = loop_back | open_port | close_port;
    if (work & (open_port | close_port)) overtaken = open_port | close_port;
    wanted_ &= ~overtaken;
    wanted_ |= work;
    if (wake_) semGive(wake_);
}

// Nobody deletes the task in the middle of its work: it may hold the port's turn.
void PortTask::run(PortControl& port) {
    while (true) {
        semTake(wake_, wait_forever);
        taskSafe();
        const uint32_t work = wanted_.exchange(0);
        if (work & requested_restart)
            fpDriverRestart(port);
        else if (work & restart)
            port.restart();
        else if (work & apply_jumpers)
            port.applyJumpers();
        if (work & loop_back) port.loopBack();
        if (work & check_link) port.checkLink();
        if (work & (open_port | close_port)) port.authorise(work & open_port);
        taskUnsafe();
    }
}

} // namespace vireo
