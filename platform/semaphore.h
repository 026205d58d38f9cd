#pragma once

// Semaphores: binary, counting, and mutexes that know their holder and may be taken again by it.
//
// A wait lets go of the task lock and takes it again after. Ticks: `wait_forever`, or 0 to try only.

#include "platform/task.h"

namespace vireo {

struct Semaphore; // made and freed by the functions below

[[nodiscard]] Semaphore* semBCreate(int options, int full); // null when there is no memory or no semaphore left
[[nodiscard]] Semaphore* semMCreate(int options);
[[nodiscard]] Semaphore* semCCreate(int options, int count);

// 0 when taken; -1 with `errno` error_time_out or error_semaphore_invalid; error_semaphore_deleted itself when the
// semaphore was deleted meanwhile.
int semTake(Semaphore* semaphore, int ticks);

// 0, or -1 with `errno` error_semaphore_invalid, as for a mutex that another task holds. A full binary semaphore stays full.
int semGive(Semaphore* semaphore);

int semFlush(Semaphore* semaphore);  // lets go everyone who waits; nothing for a mutex
int semDelete(Semaphore* semaphore); // everyone who waits returns with error_semaphore_deleted

TaskId semHolder(const Semaphore* semaphore); // of a mutex; -1 when nobody holds it
int semShow(Semaphore* semaphore, int level);
int semVslTableShow(); // one line for each semaphore

// Takes a mutex or binary semaphore for a block. The semaphore may be null before start-up has made it.
class SemaphoreLock {
public:
    explicit SemaphoreLock(Semaphore* semaphore) : semaphore_(semaphore) {
        if (semaphore_) semTake(semaphore_, wait_forever);
    }
    ~SemaphoreLock() {
        if (semaphore_) semGive(semaphore_);
    }
    SemaphoreLock(const SemaphoreLock&) = delete;

private:
    Semaphore* semaphore_;
};

} // namespace vireo
