#pragma once

// Waiting for many things at once, for programs of the older API. Sockets, job streams, event channels and timers are resource
// records; a program gathers its records in a wait handle and blocks on all of them with one call.
//
//     qvHandleCreate(&handle);
//     qvHandleAddResourceMode(handle, socket, qv_read);
//     while (qvBlock(handle, &time_out) != qv_failed)
//         if (qvHandleQueryResource(handle, socket, qv_read) == 1) ...
//
// A handle and its records belong to the task that made them.

#include "platform/io.h"
#include "platform/task.h"

#include <vector>

namespace vireo {

using QvResult = uint32_t;
inline constexpr QvResult qv_ok = 0, qv_failed = 0x80000001, qv_no_memory = 0x80000004,
                          qv_invalid_queue = 0x80000008, qv_timed_out = 0x8000000C, qv_would_block = 0x8000006A,
                          qv_held_elsewhere = 0x8000006F, qv_bad_length = 0x80000075,
                          qv_bad_resource = 0x90110008;

struct qvTimeout_t {
    uint32_t seconds, microseconds;
};

enum ResourceKind : uint32_t {
    any_resource = 0,
    socket_resource = 1,
    job_stream_resource = 2,
    event_resource = 3,
    timer_resource = 4
};

struct vireo_handle_t;
struct Alarm;

struct vireo_resource_t {
    static constexpr uint32_t head = 0x18436572, tail = 0x78563412;
    uint32_t headMagic = head;
    vireo_handle_t* owner = nullptr;
    uint32_t kind = any_resource;
    int fd = 0;
    Alarm* alarm = nullptr;
    uint32_t alarmMessage = 0;
    int intervalTicks = 0;
    char pipeName[30] = "";
    uint32_t readSize = 0, writeSize = 0; // of a job stream: what was last set
    uint32_t tailMagic = tail;
};

inline constexpr int qv_read = 1, qv_write = 2; // modes; both may be given at once

struct qvEvent_t { // one change of a registered data-store key
    uint32_t key;
    uint32_t value; // the new value of 32-bit keys and addresses
    uint32_t index; // the instance
};

struct vireo_handle_t {
    static constexpr uint32_t head = 0x12345678, tail = 0x87654321;
    uint32_t headMagic = head;
    TaskId ownerTask = 0;
    std::vector<vireo_resource_t*> records; // whose owner it is
    fd_set readSet, writeSet;               // what is asked
    fd_set readyRead, readyWrite;           // what the last `qvBlock` found
    uint32_t tailMagic = tail;
};
using qvHandle = vireo_handle_t*;

int vireoResourceMalloc(vireo_resource_t** record);
int vireoResourceValidate(const vireo_resource_t* record, uint32_t kind); // 0 when it is valid, else 1
int vireoResourceFree(vireo_resource_t* record);                          // withdraws it from its handle
int vireoConvertTimeoutToTicks(const qvTimeout_t* time_out);              // `wait_forever` for null

QvResult qvHandleCreate(qvHandle* handle);
QvResult qvHandleDestroy(qvHandle* handle);
QvResult qvHandleAddResourceMode(qvHandle handle, vireo_resource_t* record, int mode); // qv_bad_resource
QvResult qvHandleClearResourceMode(qvHandle handle, vireo_resource_t* record, int mode);
QvResult qvHandleClearAllResources(qvHandle handle);
QvResult qvHandleQueryResource(qvHandle handle, const vireo_resource_t* record, int mode); // 1 when it is ready
// qv_ok, qv_timed_out or qv_failed; without a time-out it waits for ever
QvResult qvBlock(qvHandle handle, const qvTimeout_t* time_out);

inline bool qvObjectKeyEqual(uint32_t a, uint32_t b) {
    return a == b;
}
inline int qvObjectKeyCopy(uint32_t* to, uint32_t from) {
    return *to = from, 0;
}

// The same records found by their descriptor, for the POSIX-style calls.
void vireoNgResourceMalloc(int descriptor);
vireo_resource_t* vireoNgResourcePtr(int descriptor);
int vireoNgResourceValidate(int descriptor, uint32_t kind);
int vireoNgResourceFree(int descriptor);
int vireoNgConvertTimeoutToTicks(const timeval* time_out);

} // namespace vireo
