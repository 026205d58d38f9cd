#pragma once

// The lock that makes one task at a time use the data store. Its holder may take it again, since a key's
// functions call back into the store; it lends its holder the priority of whoever waits, and keeps it from
// being deleted meanwhile.

#include "platform/semaphore.h"

namespace vireo {

class StoreLock {
public:
    StoreLock() : released_(semBCreate(0, 0)) {}
    ~StoreLock() { semDelete(released_); }
    StoreLock(const StoreLock&) = delete;

    void take();
    void give();

    // Takes the lock away from a holder that will never run again.
    void giveForce();

private:
    void release();

    TaskId holder_ = 0;
    int depth_ = 0;
    int waiting_ = 0;
    int lent_priority_ = -1, own_priority_ = 0; // of the holder
    Semaphore* released_;
};

} // namespace vireo
