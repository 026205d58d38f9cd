#include "platform/watchdog.h"

#include "platform/errors.h"
#include "platform/io.h"
#include "platform/semaphore.h"

#include <algorithm>
#include <new>
#include <set>

namespace vireo {

struct Watchdog {
    uint64_t due = 0; // 0: it does not run
    uint64_t turn = 0;
    WatchdogRoutine routine = nullptr;
    intptr_t argument = 0;
};

namespace {

struct Earlier {
    bool operator()(const Watchdog* a, const Watchdog* b) const {
        return a->due != b->due ? a->due < b->due : a->turn < b->turn;
    }
};
std::set<Watchdog*, Earlier> pActiveTimers;

// Held while a routine runs: who has cancelled a timer knows that its routine is not in the middle of its work.
Semaphore* wdLibSem = nullptr;
Semaphore* wdActionSem = nullptr;

constexpr int watchdog_priority = 20, watchdog_stack = 0x4000;

int ticksToNext() {
    if (pActiveTimers.empty()) return wait_forever;
    const uint64_t due = (*pActiveTimers.begin())->due, now = tick64Get();
    return due <= now ? 0 : static_cast<int>(due - now);
}

bool stop(Watchdog* timer) {
    if (timer->due == 0) return false;
    pActiveTimers.erase(timer);
    timer->due = 0;
    return true;
}

void wdLibThread() {
    while (true) {
        if (const int ticks = ticksToNext()) semTake(wdActionSem, ticks);
        SemaphoreLock lock(wdLibSem);
        while (!pActiveTimers.empty() && ticksToNext() == 0) {
            Watchdog* timer = *pActiveTimers.begin();
            stop(timer);
            timer->routine(timer->argument); // it may start, cancel or delete timers, this one too
        }
    }
}

} // namespace

int wdLibInit() {
    if (wdLibSem) return 0;
    wdLibSem = semMCreate(0);
    wdActionSem = semBCreate(0, 0);
    if (!wdLibSem || !wdActionSem) {
        printf("SEM INIT failed, errno %d\n", errno);
        return -1;
    }
    return taskSpawn("WDog", watchdog_priority, 0, watchdog_stack, wdLibThread) == -1 ? -1 : 0;
}

Watchdog* wdCreate() {
    return new (std::nothrow) Watchdog;
}

int wdStart(Watchdog* timer, int ticks, WatchdogRoutine routine, intptr_t argument) {
    static uint64_t turns = 0;
    if (!timer || !routine) return fail(error_invalid);
    {
        SemaphoreLock lock(wdLibSem);
        stop(timer);
        *timer = {.due = tick64Get() + static_cast<uint64_t>(std::max(ticks, 0)),
                  .turn = ++turns,
                  .routine = routine,
                  .argument = argument};
        pActiveTimers.insert(timer);
        if (*pActiveTimers.begin() != timer) return 0;
    }
    semGive(wdActionSem);
    return 0;
}

int wdCancel(Watchdog* timer) {
    if (!timer) return -1;
    SemaphoreLock lock(wdLibSem);
    return stop(timer) ? 0 : -1;
}

int wdDelete(Watchdog* timer) {
    const int result = wdCancel(timer);
    delete timer;
    return result;
}

} // namespace vireo
