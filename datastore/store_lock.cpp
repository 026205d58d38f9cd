#include "datastore/store_lock.h"

#include <cassert>

namespace vireo {

void StoreLock::take() {
    TaskLock no_switch; // let go while we wait
    taskSafe();
    const TaskId self = taskIdSelf();
    while (depth_ > 0 && holder_ != self) {
        int mine = 0, holders = 0;
        if (taskPriorityGet(self, &mine) == 0 && taskPriorityGet(holder_, &holders) == 0 && mine < holders) {
            if (lent_priority_ < 0) own_priority_ = holders;
            lent_priority_ = mine;
            taskPrioritySet(holder_, mine);
        }
        ++waiting_;
        semTake(released_, wait_forever);
        --waiting_;
    }
    holder_ = self;
    ++depth_;
}

void StoreLock::give() {
    TaskLock no_switch;
    // After a forced release the old holder has nothing to give back.
    if (depth_ > 0 && holder_ == taskIdSelf() && --depth_ == 0) release();
    taskUnsafe();
}

void StoreLock::giveForce() {
    TaskLock no_switch;
    if (depth_ == 0) return;
    depth_ = 0;
    release();
}

void StoreLock::release() {
    if (lent_priority_ >= 0) taskPrioritySet(holder_, own_priority_);
    lent_priority_ = -1;
    holder_ = 0;
    if (waiting_ > 0) semGive(released_);
}

} // namespace vireo
