// Timers that a task waits for together with its sockets: each is an alarm that writes into a pipe of its own.

#include "older_api/qv_os.h"
#include "platform/alarm.h"
#include "platform/errors.h"
#include "platform/pipe.h"

#include <cstdio>

namespace vireo {

namespace {

constexpr uint32_t expiry_message = 0x1234;
constexpr int pipe_messages = 10, pipe_message_size = 100, name_attempts = 4;

// Makes the pipe and the alarm of a timer in `timer`. Returns false, and leaves nothing behind, when it cannot.
bool openTimer(vireo_resource_t& timer, const char* name_format, unsigned* counter) {
    bool made = false;
    for (int attempt = 0; attempt < name_attempts && !made; ++attempt) {
        std::snprintf(timer.pipeName, sizeof timer.pipeName, name_format, ++*counter);
        made = pipeDevCreate(timer.pipeName, pipe_messages, pipe_message_size) == 0;
    }
    if (!made) return false;
    timer.fd = open(timer.pipeName, open_read_write);
    timer.alarm = timer.fd > 0 ? tmAlarmCreate() : nullptr;
    if (!timer.alarm) {
        if (timer.fd > 0) close(timer.fd);
        pipeDevDelete(timer.pipeName, true);
        return false;
    }
    timer.kind = timer_resource;
    timer.alarmMessage = expiry_message;
    return true;
}

void closeTimer(const vireo_resource_t& timer) {
    tmAlarmDelete(timer.alarm);
    close(timer.fd);
    pipeDevDelete(timer.pipeName, true);
}

void setTimer(vireo_resource_t& timer, int64_t seconds, int64_t microseconds) {
    timer.intervalTicks = ticksIn(seconds, microseconds);
    tmAlarmSetTicks(timer.alarm, timer.intervalTicks, timer.fd, timer.alarmMessage, 0);
}

void cancelTimer(vireo_resource_t& timer) {
    tmAlarmCancel(timer.alarm);
    timer.intervalTicks = 0;
}

// Arming made the pipe non-blocking; who clears a timer early waits for its expiry all the same.
void clearTimer(const vireo_resource_t& timer) {
    char message[30];
    ioctl(timer.fd, fio_no_wait, 0);
    read(timer.fd, message, sizeof message);
    ioctl(timer.fd, fio_no_wait, 1);
}

} // namespace

QvResult qvTimerOpen(vireo_resource_t** timer) {
    static unsigned counter = 0;
    vireoResourceMalloc(timer);
    if (openTimer(**timer, "/pipe/timer%05u", &counter)) return qv_ok;
    delete *timer;
    *timer = nullptr;
    return qv_no_memory;
}

QvResult qvTimerSet(vireo_resource_t* timer, const qvTimeout_t* time) {
    if (vireoResourceValidate(timer, timer_resource) != 0) return qv_bad_resource;
    setTimer(*timer, time->seconds, time->microseconds);
    return qv_ok;
}

QvResult qvTimerCancel(vireo_resource_t* timer) {
    if (vireoResourceValidate(timer, timer_resource) != 0) return qv_bad_resource;
    cancelTimer(*timer);
    return qv_ok;
}

QvResult qvTimerClear(vireo_resource_t* timer) {
    if (vireoResourceValidate(timer, timer_resource) != 0) return qv_bad_resource;
    clearTimer(*timer);
    return qv_ok;
}

QvResult qvTimerClose(vireo_resource_t** timer) {
    if (vireoResourceValidate(*timer, timer_resource) != 0) return qv_bad_resource;
    closeTimer(**timer);
    vireoResourceFree(*timer);
    *timer = nullptr;
    return qv_ok;
}

// --------------------------------------------------------------------------------------------------- by descriptor

static vireo_resource_t* findTimer(int descriptor) {
    if (vireoNgResourceValidate(descriptor, timer_resource) == 0) return vireoNgResourcePtr(descriptor);
    return fail(error_bad_descriptor, nullptr);
}

int qvNgTimerOpen() {
    static unsigned counter = 0;
    vireo_resource_t timer;
    if (openTimer(timer, "/pipe/ngTimer%05u", &counter)) {
        vireoNgResourceMalloc(timer.fd);
        if (vireo_resource_t* record = vireoNgResourcePtr(timer.fd)) {
            *record = timer;
            return timer.fd;
        }
        closeTimer(timer);
    }
    return fail(error_no_memory);
}

int qvNgTimerSet(int descriptor, const timeval* time) {
    vireo_resource_t* timer = findTimer(descriptor);
    if (!timer) return -1;
    if (!time) return fail(error_invalid);
    setTimer(*timer, time->tv_sec, time->tv_usec);
    return 0;
}

int qvNgTimerCancel(int descriptor) {
    vireo_resource_t* timer = findTimer(descriptor);
    if (!timer) return -1;
    cancelTimer(*timer);
    return 0;
}

int qvNgTimerClear(int descriptor) {
    const vireo_resource_t* timer = findTimer(descriptor);
    if (!timer) return -1;
    clearTimer(*timer);
    return 0;
}

int qvNgTimerClose(int descriptor) {
    const vireo_resource_t* timer = findTimer(descriptor);
    if (!timer) return -1;
    closeTimer(*timer);
    return vireoNgResourceFree(descriptor) == 0 ? 0 : -1;
}

} // namespace vireo
