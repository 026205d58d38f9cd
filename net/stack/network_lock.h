#pragma once

// The one lock of the network: the stack, the drivers, the socket calls and the legacy protocols work under it.
// The task that holds it may take it again.

#include "board/kernel/kernel.h"

namespace vireo {

// 0 when this call took the lock, 1 when the task held it already. The result goes to `VIREO_splx`, which lets
// go only with 0. Not for interrupt handlers.
int VIREO_splnet();
int splimp(); // the same
void VIREO_splx(int level);

void splSemInit(); // start-up only

// Called each time before the lock is let go.
void setLockEnding(void (*routine)());

class NetworkLock {
public:
    NetworkLock() : level_(VIREO_splnet()) {}
    ~NetworkLock() { VIREO_splx(level_); }
    NetworkLock(const NetworkLock&) = delete;

private:
    int level_;
};

// Where tasks wait for something that happens under the network lock. They wake now and then for nothing, so
// look again after each wait.
class WaitPoint {
public:
    // With the lock held; it is let go for as long as this waits. False when the time ran out.
    bool wait(int ticks = kernel::forever);
    void wake(); // all of them

private:
    kernel::Semaphore semaphore_{0};
    int waiting_ = 0;
};

} // namespace vireo
