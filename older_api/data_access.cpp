#include "older_api/data_access.h"

#include "datastore/dm.h"
#include "datastore/nm.h"
#include "platform/errors.h"

namespace vireo {

static constexpr int error_other = 101; // of the POSIX-style family

static bool isUnknown(uint32_t type) {
    return type > data_unicode;
}

// ---------------------------------------------------------------------------------------------- result codes

int qvDataMGet(Key key, uint32_t type, void* buffer, int size, int index) {
    const int length = dmGetTyped(key, type, buffer, size, index);
    if (length >= 0) return length;
    switch (errno) {
    case error_dm_no_key:
        return data_no_key;
    case error_dm_length:
        return data_length;
    case error_dm_value:
        return data_value;
    default:
        return data_failed;
    }
}

int qvDataMSet(Key key, uint32_t type, const void* value, int length, int index) {
    if (isUnknown(type)) return data_type;
    if (dmSetTyped(key, type, value, length, index) >= 0) return 0;
    switch (errno) {
    case error_dm_length:
        return data_length;
    case error_dm_no_key:
        return data_no_key;
    case error_dm_refused:
    case error_dm_no_validator:
        return data_refused;
    case error_dm_value:
        return data_value;
    default:
        return data_failed;
    }
}

int qvDataMIncrement(Key key, int delta, int index) {
    return dmIncrement(key, delta, index) < 0 ? data_failed : 0;
}
int qvDataGet(Key key, uint32_t type, void* buffer, int size) {
    return qvDataMGet(key, type, buffer, size, 0);
}
int qvDataSet(Key key, uint32_t type, const void* value, int length) {
    return qvDataMSet(key, type, value, length, 0);
}
int qvDataIncrement(Key key, int delta) {
    return qvDataMIncrement(key, delta, 0);
}

// ------------------------------------------------------------------------------------------------- POSIX style

static int failNg() {
    switch (errno) {
    case error_dm_no_key:
    case error_dm_length:
    case error_dm_refused:
    case error_dm_no_validator:
    case error_dm_value:
    case error_invalid:
        errno = error_invalid;
        break;
    default:
        errno = error_other;
    }
    return -1;
}

int qvNgDataMGet(Key key, uint32_t type, void* buffer, int size, int index) {
    if (!buffer || isUnknown(type)) return fail(error_invalid);
    const int length = dmGetTyped(key, type, buffer, size, index);
    return length < 0 ? failNg() : length;
}

int qvNgDataMSet(Key key, uint32_t type, const void* value, int length, int index) {
    if (!value || isUnknown(type)) return fail(error_invalid);
    return dmSetTyped(key, type, value, length, index) < 0 ? failNg() : 0;
}

int qvNgDataMIncrement(Key key, int delta, int index) {
    const int notified = dmIncrement(key, delta, index);
    if (notified < 0) errno = error_invalid;
    return notified;
}
int qvNgDataGet(Key key, uint32_t type, void* buffer, int size) {
    return qvNgDataMGet(key, type, buffer, size, 0);
}
int qvNgDataSet(Key key, uint32_t type, const void* value, int length) {
    return qvNgDataMSet(key, type, value, length, 0);
}
int qvNgDataIncrement(Key key, int delta) {
    return qvNgDataMIncrement(key, delta, 0);
}

// ---------------------------------------------------------------------------------------------- event channels

static constexpr int bad_resource = int(qv_bad_resource);

static bool isChannel(const vireo_resource_t* channel) {
    return vireoResourceValidate(channel, event_resource) == 0;
}

int qvEventOpen(vireo_resource_t** channel) {
    const int descriptor = open(nm_device, open_read_only);
    if (descriptor < 0) return data_type;
    vireoResourceMalloc(channel);
    if (!*channel) {
        close(descriptor);
        return data_type;
    }
    (*channel)->kind = event_resource;
    (*channel)->fd = descriptor;
    return 0;
}

int qvEventRegister(vireo_resource_t* channel, Key key) {
    if (!isChannel(channel)) return bad_resource;
    return nmAddFilter(channel->fd, key) < 0 ? data_type : 0;
}

int qvEventUnregister(vireo_resource_t* channel, Key key) {
    if (!isChannel(channel)) return bad_resource;
    return nmDelFilter(channel->fd, key) < 0 ? data_type : 0;
}

int qvEventRead(vireo_resource_t* channel, qvEvent_t* event) {
    if (!isChannel(channel)) return bad_resource;
    Notification change{};
    if (read(channel->fd, &change, sizeof change) < 0) return data_type;
    *event = {change.key, change.value, change.index};
    return 0;
}

int qvEventClose(vireo_resource_t** channel) {
    if (!isChannel(*channel)) return bad_resource;
    const int descriptor = (*channel)->fd;
    vireoResourceFree(*channel);
    *channel = nullptr;
    close(descriptor);
    return 0;
}

} // namespace vireo
