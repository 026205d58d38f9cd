// The POSIX-style calls on descriptors: select, and event channels on the notification device.

#include "older_api/qv_os.h"
#include "platform/errors.h"

namespace vireo {

namespace {

constexpr char notification_device[] = "/dev/nm";
constexpr int add_filter = 0x78, remove_filter = 0x79;
constexpr int error_not_permitted = 1;

struct NotificationRecord {
    uint32_t key, index, task, value;
};

bool isEventChannel(int descriptor) {
    return vireoNgResourceValidate(descriptor, event_resource) == 0;
}

} // namespace

int qvIoctl(int descriptor, int command, intptr_t argument) {
    return descriptor < 0 ? fail(error_bad_descriptor) : ioctl(descriptor, command, argument);
}

int qvFcntl(int, int, intptr_t) {
    return fail(error_invalid);
}

int qvSelect(int width, fd_set* read, fd_set* write, fd_set* except, const timeval* time_out) {
    if (width > select_size || (time_out && (time_out->tv_sec < 0 || time_out->tv_usec < 0)))
        return fail(error_invalid);
    const int ready = select(width, read, write, except, time_out);
    if (ready < 0 && errno != error_bad_descriptor && errno != error_invalid) errno = error_interrupted;
    return ready;
}

int qvNgEventOpen() {
    const int descriptor = open(notification_device, open_read_only);
    if (descriptor < 0) return fail(error_no_memory);
    vireoNgResourceMalloc(descriptor);
    if (vireo_resource_t* record = vireoNgResourcePtr(descriptor)) {
        record->kind = event_resource;
        return descriptor;
    }
    close(descriptor);
    return fail(error_no_memory);
}

int qvNgEventRegister(int descriptor, uint32_t key) {
    if (!isEventChannel(descriptor)) return fail(error_bad_descriptor);
    return ioctl(descriptor, add_filter, static_cast<intptr_t>(key)) < 0 ? fail(error_no_memory) : 0;
}

int qvNgEventUnregister(int descriptor, uint32_t key) {
    if (!isEventChannel(descriptor)) return fail(error_bad_descriptor);
    return ioctl(descriptor, remove_filter, static_cast<intptr_t>(key)) < 0 ? fail(error_no_entry) : 0;
}

int qvNgEventRead(int descriptor, qvEvent_t* event) {
    if (!isEventChannel(descriptor)) return fail(error_bad_descriptor);
    if (!event) return fail(error_invalid);
    NotificationRecord record{};
    const int count = read(descriptor, &record, sizeof record);
    if (count < 0) return fail(error_again);
    *event = {record.key, record.value, record.index};
    return count;
}

int qvNgEventClose(int descriptor) {
    if (!isEventChannel(descriptor)) return fail(error_bad_descriptor);
    const int closed = close(descriptor);
    vireoNgResourceFree(descriptor);
    return closed < 0 ? fail(error_not_permitted) : 0;
}

} // namespace vireo
