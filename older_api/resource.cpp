#include "older_api/resource.h"

#include <algorithm>
#include <cassert>

namespace vireo {

namespace {

constexpr int highest_descriptor = 499;

// The records that the POSIX-style calls find by descriptor.
vireo_resource_t* vireo_ng_resource_bank[100];

} // namespace

int vireoResourceMalloc(vireo_resource_t** record) {
    *record = new vireo_resource_t;
    return 0;
}

int vireoResourceValidate(const vireo_resource_t* record, uint32_t kind) {
    const bool valid = record && record->headMagic == vireo_resource_t::head &&
                       record->tailMagic == vireo_resource_t::tail && record->fd >= 1 &&
                       record->fd <= highest_descriptor && (kind == any_resource || record->kind == kind);
    return valid ? 0 : 1;
}

int vireoResourceFree(vireo_resource_t* record) {
    if (vireoResourceValidate(record, any_resource) != 0) return 1;
    if (record->owner) {
        qvHandleClearResourceMode(record->owner, record, qv_read | qv_write);
        std::erase(record->owner->records, record);
    }
    record->headMagic = record->tailMagic =
        0; // a second free of the same record is refused as long as it can be
    delete record;
    return 0;
}

int vireoConvertTimeoutToTicks(const qvTimeout_t* time_out) {
    return time_out ? ticksIn(time_out->seconds, time_out->microseconds) : wait_forever;
}

QvResult qvHandleCreate(qvHandle* handle) {
    *handle = new vireo_handle_t;
    (*handle)->ownerTask = taskIdSelf();
    return qv_ok;
}

QvResult qvHandleDestroy(qvHandle* handle) {
    if (!*handle) return qv_ok;
    for (vireo_resource_t* record : (*handle)->records)
        record->owner = nullptr;
    delete *handle;
    *handle = nullptr;
    return qv_ok;
}

QvResult qvHandleAddResourceMode(qvHandle handle, vireo_resource_t* record, int mode) {
    if (vireoResourceValidate(record, any_resource) != 0) return qv_bad_resource;
    if (record->owner != handle) {
        if (record->owner) std::erase(record->owner->records, record);
        handle->records.push_back(record);
        record->owner = handle;
    }
    if (mode & qv_read) FD_SET(record->fd, &handle->readSet);
    if (mode & qv_write) FD_SET(record->fd, &handle->writeSet);
    return qv_ok;
}

QvResult qvHandleClearResourceMode(qvHandle handle, vireo_resource_t* record, int mode) {
    if (vireoResourceValidate(record, any_resource) != 0) return qv_bad_resource;
    if (mode & qv_read) FD_CLR(record->fd, &handle->readSet);
    if (mode & qv_write) FD_CLR(record->fd, &handle->writeSet);
    return qv_ok;
}

QvResult qvHandleClearAllResources(qvHandle handle) {
    FD_ZERO(&handle->readSet);
    FD_ZERO(&handle->writeSet);
    return qv_ok;
}

QvResult qvHandleQueryResource(qvHandle handle, const vireo_resource_t* record, int mode) {
    if (vireoResourceValidate(record, any_resource) != 0) return qv_bad_resource;
    if (mode == qv_read) return FD_ISSET(record->fd, &handle->readyRead);
    if (mode == qv_write) return FD_ISSET(record->fd, &handle->readyWrite);
    return 0;
}

QvResult qvBlock(qvHandle handle, const qvTimeout_t* time_out) {
    handle->readyRead = handle->readSet;
    handle->readyWrite = handle->writeSet;
    timeval time{};
    if (time_out) time = {time_out->seconds, static_cast<int32_t>(time_out->microseconds)};
    const int ready =
        select(select_size, &handle->readyRead, &handle->readyWrite, nullptr, time_out ? &time : nullptr);
    return ready > 0 ? qv_ok : ready == 0 ? qv_timed_out : qv_failed;
}

// ---------------------------------------------------------------------------------------------- by descriptor

void vireoNgResourceMalloc(int descriptor) {
    auto* slot = std::find(std::begin(vireo_ng_resource_bank), std::end(vireo_ng_resource_bank), nullptr);
    if (slot == std::end(vireo_ng_resource_bank)) return; // the creating call finds no record and says so
    *slot = new vireo_resource_t;
    (*slot)->fd = descriptor;
}

static vireo_resource_t** findSlot(int descriptor) {
    auto* slot =
        std::find_if(std::begin(vireo_ng_resource_bank), std::end(vireo_ng_resource_bank),
                     [&](const vireo_resource_t* record) { return record && record->fd == descriptor; });
    return slot == std::end(vireo_ng_resource_bank) ? nullptr : slot;
}

vireo_resource_t* vireoNgResourcePtr(int descriptor) {
    vireo_resource_t** slot = findSlot(descriptor);
    return slot ? *slot : nullptr;
}

int vireoNgResourceValidate(int descriptor, uint32_t kind) {
    return descriptor <= 0 ? 1 : vireoResourceValidate(vireoNgResourcePtr(descriptor), kind);
}

int vireoNgResourceFree(int descriptor) {
    if (vireoNgResourceValidate(descriptor, any_resource) != 0) return 1;
    return vireoResourceFree(std::exchange(*findSlot(descriptor), nullptr));
}

int vireoNgConvertTimeoutToTicks(const timeval* time_out) {
    return time_out ? ticksIn(time_out->tv_sec, time_out->tv_usec) : 0;
}

} // namespace vireo
