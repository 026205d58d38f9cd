// The time of day, and POSIX timers.

#include "platform/errors.h"
#include "platform/io.h"
#include "platform/task.h"
#include "platform/watchdog.h"

#include <new>

namespace vireo {

namespace {

constexpr int32_t nanoseconds_per_second = 1'000'000'000;

// What the time was at a tick. It counts from the start of the card until somebody knows better.
struct {
    uint64_t ticks = 0;
    timespec time = {0, 0};
} _clockRealtime;

int32_t tickLength() {
    return nanoseconds_per_second / sysClkRateGet();
}

} // namespace

int clock_getres(int clock, timespec* resolution) {
    if (clock != clock_realtime) return fail(error_invalid);
    if (resolution) *resolution = {0, tickLength()};
    return 0;
}

int clock_gettime(int clock, timespec* time) {
    if (clock != clock_realtime) return fail(error_invalid);
    if (!time) return fail(error_fault);
    const uint64_t passed = tick64Get() - _clockRealtime.ticks, rate = static_cast<uint64_t>(sysClkRateGet());
    *time = _clockRealtime.time;
    time->tv_sec += static_cast<int64_t>(passed / rate);
    time->tv_nsec += static_cast<int32_t>(passed % rate) * tickLength();
    if (time->tv_nsec >= nanoseconds_per_second) {
        time->tv_nsec -= nanoseconds_per_second;
        ++time->tv_sec;
    }
    return 0;
}

int clock_settime(int clock, const timespec* time) {
    if (clock != clock_realtime || !time || time->tv_nsec < 0 || time->tv_nsec >= nanoseconds_per_second)
        return fail(error_invalid);
    _clockRealtime = {tick64Get(), *time};
    return 0;
}

int clock_show(int clock) {
    timespec now;
    if (clock_gettime(clock, &now) != 0) return -1;
    const auto& [ticks, time] = _clockRealtime;
    printf("  seconds    nanosecs  freq (hz)  resolution\n");
    printf("---------- ----------- ---------- ----------\n");
    printf(" %8.8ld   %9.9ld   %8.8d   %8.8d\n", static_cast<long>(now.tv_sec), static_cast<long>(now.tv_nsec),
           sysClkRateGet(), tickLength());
    printf("\n  base ticks          base secs  base nsecs\n");
    printf("--------------------  ---------- ----------\n");
    printf(" 0x%08x%08x    %8.8ld   %9.9ld\n", static_cast<unsigned>(ticks >> 32), static_cast<unsigned>(ticks),
           static_cast<long>(time.tv_sec), static_cast<long>(time.tv_nsec));
    return 0;
}

// --------------------------------------------------------------------------------------------------- POSIX timers

struct PosixTimer {
    Watchdog* watchdog;
    TaskId creator;
    itimerspec value = {};
    PosixTimerRoutine routine = nullptr;
    intptr_t argument = 0;
};

int timer_create(int, void*, PosixTimer** timer) {
    Watchdog* watchdog = wdCreate();
    *timer = watchdog ? new (std::nothrow) PosixTimer{.watchdog = watchdog, .creator = taskIdSelf()} : nullptr;
    if (*timer) return 0;
    wdDelete(watchdog);
    return fail(error_no_memory);
}

int timer_connect(PosixTimer* timer, PosixTimerRoutine routine, intptr_t argument) {
    timer->routine = routine;
    timer->argument = argument;
    return 0;
}

static void timerShimFunc(intptr_t argument) {
    auto* timer = reinterpret_cast<PosixTimer*>(argument);
    if (timer->routine) timer->routine(timer, timer->argument);
}

int timer_settime(PosixTimer* timer, int, const itimerspec* value, itimerspec*) {
    timer->value = *value;
    const int64_t ticks = value->it_value.tv_sec * sysClkRateGet() + value->it_value.tv_nsec / tickLength();
    return wdStart(timer->watchdog, static_cast<int>(ticks), timerShimFunc, reinterpret_cast<intptr_t>(timer));
}

int timer_cancel(PosixTimer* timer) {
    wdCancel(timer->watchdog);
    return 0;
}

int timer_delete(PosixTimer* timer) {
    wdDelete(timer->watchdog);
    delete timer;
    return 0;
}

} // namespace vireo
