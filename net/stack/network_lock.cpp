#include "net/stack/network_lock.h"

#include "platform/semaphore.h"

#include <cassert>

namespace vireo {
namespace {

Semaphore* splSemId = nullptr;
TaskId splTid = 0; // who holds it; 0: nobody
void (*ending)() = nullptr;

// Queues by priority, keeps its holder from being deleted, lends it priority
constexpr int safe_inheriting_mutex = 13;

} // namespace

void splSemInit() {
    if (!splSemId) splSemId = semMCreate(safe_inheriting_mutex);
}

int VIREO_splnet() {
    assert(splSemId);
    const TaskId self = taskIdSelf();
    if (splTid == self) return 1;
    taskSafe(); // a task that is deleted in the middle of the stack would leave it in pieces
    semTake(splSemId, wait_forever);
    splTid = self;
    return 0;
}

int splimp() {
    return VIREO_splnet();
}

void setLockEnding(void (*routine)()) {
    ending = routine;
}

void VIREO_splx(int level) {
    if (level != 0) return;
    if (ending) ending();
    splTid = 0;
    semGive(splSemId);
    taskUnsafe();
}

bool WaitPoint::wait(int ticks) {
    assert(splTid == taskIdSelf());
    ++waiting_;
    VIREO_splx(0); // however often its holder took it
    const int relock = taskReleaseLock();
    const bool woken = semaphore_.wait(ticks) == kernel::Semaphore::Result::taken;
    if (relock) taskRelock();
    VIREO_splnet();
    if (!woken && waiting_ > 0) --waiting_;
    return woken;
}

void WaitPoint::wake() {
    for (; waiting_ > 0; --waiting_)
        semaphore_.signal();
}

} // namespace vireo
