/*
 * Implements the notification device: each open descriptor has its own queue of records and its
 * own list of filters. nmThrow looks up the key and its group in listeners_, appends a record to
 * the queue of each handle found there and wakes its reader; read takes the records out again,
 * oldest first. Filters are stored twice, by key in listeners_ and by handle in `filters`, and
 * both sides must change together. The functions that use these tables take the task lock
 * themselves, directly or through their caller ioctl.
 */
#include "datastore/nm.h"

#include "datastore/log/log.h"
#include "platform/device.h"
#include "platform/errors.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>
#include <vector>

namespace vireo {

static constexpr int error_select = 0x03160001;

namespace {

// Oldest first. The room is kept, so that a steady stream of changes allocates nothing.
class PendingRecords {
public:
    bool empty() const { return count_ == 0; }
    int count() const { return count_; }

    void push(const Notification& record) {
        // A full ring is turned until the oldest record is at index 0, and only then enlarged.
        // With 8 records and first_ at 3, growing without the turn would put the new free places
        // between the newest and the oldest, and the order would be lost.
        if (count_ == ring_.size()) {
            std::rotate(ring_.begin(), ring_.begin() + first_, ring_.end());
            first_ = 0;
            ring_.resize(std::max<size_t>(8, ring_.size() * 2));
        }
        // With 8 places, first_ at 6 and 3 records, the new one goes to 9 % 8 = 1.
        ring_[(first_ + count_++) % ring_.size()] = record;
    }

    // Only for a queue that is not empty: before the first push the ring has size 0, and the
    // remainder would divide by it.
    Notification pop() {
        const Notification record = ring_[first_];
        first_ = (first_ + 1) % ring_.size();
        --count_;
        return record;
    }

private:
    std::vector<Notification> ring_;
    size_t first_ = 0, count_ = 0;
};

struct NmHandleInfo final : VxwDeviceContext {
    using VxwDeviceContext::VxwDeviceContext;
    PendingRecords pending;
    // Lets `close` find the lists that mention this handle without searching all of listeners_. A
    // key added twice stands here twice.
    std::vector<Key> filters;
};

// No other task runs while the tables are used: all functions hold the task lock, and none of them waits.
class NotificationManager final : public VxwDevice {
public:
    NotificationManager() : VxwDevice(nm_device) {}

    int NotificationThrow(Key key, int index, uint32_t value);

    VxwDeviceContext* open(const char*, int, int) override { return new NmHandleInfo(this); }
    int close(VxwDeviceContext* context) override;
    int read(VxwDeviceContext* context, void* buffer, int length) override;
    int ioctl(VxwDeviceContext* context, int command, intptr_t argument) override;

private:
    int addFilter(NmHandleInfo* handle, Key key);
    int deleteFilter(NmHandleInfo* handle, Key key);
    int select(NmHandleInfo* handle, const SelectNode& node);

    // Whoever hears of a key; a handle is listed once for each time that it added the filter.
    std::unordered_map<Key, std::vector<NmHandleInfo*>> listeners_;
};

int NotificationManager::NotificationThrow(Key key, int index, uint32_t value) {
    TaskLock no_switch;
    const Notification record{key, uint32_t(index), uint32_t(taskIdSelf()), value};
    int queued = 0;
    // A handle that filters both the key and its group is found in both rounds and gets two equal
    // records.
    for (const Key filter : {key, groupKey(key)}) {
        const auto found = listeners_.find(filter);
        if (found == listeners_.end()) continue;
        for (NmHandleInfo* handle : found->second) {
            handle->pending.push(record);
            wakeupReader(handle);
            ++queued;
        }
    }
    return queued;
}

int NotificationManager::read(VxwDeviceContext* context, void* buffer, int length) {
    TaskLock no_switch;
    auto* handle = static_cast<NmHandleInfo*>(context);
    // Checked before anything is popped, so a refused read loses no record.
    if (length != sizeof(Notification)) return fail(error_invalid);
    if (handle->pending.empty()) return 0;
    const Notification record = handle->pending.pop();
    memcpy(buffer, &record, sizeof record);
    return sizeof record;
}

int NotificationManager::ioctl(VxwDeviceContext* context, int command, intptr_t argument) {
    TaskLock no_switch;
    auto* handle = static_cast<NmHandleInfo*>(context);
    switch (command) {
    case nm_add_filter:
        return addFilter(handle, argument);
    case nm_remove_filter:
        return deleteFilter(handle, argument);
    case fio_bytes_waiting:
        if (!argument) {
            logError(0x16010145, "no place for the number of bytes waiting");
            return fail(error_invalid);
        }
        *reinterpret_cast<int*>(argument) = handle->pending.count() * sizeof(Notification);
        return 0;
    case fio_select:
        return select(handle, *reinterpret_cast<SelectNode*>(argument));
    case fio_unselect:
        return handleUnselect(handle, *reinterpret_cast<SelectNode*>(argument));
    default:
        logError(0x16010150, "unknown request %d, argument 0x%lx", command, argument);
        return fail(error_invalid);
    }
}

int NotificationManager::addFilter(NmHandleInfo* handle, Key key) {
    if (key == 0) logFatal(0x16010109, "filter for key 0");
    listeners_[key].push_back(handle);
    handle->filters.push_back(key);
    return 0;
}

// The key is taken by value on purpose: `close` passes an element of the very vector that is
// erased from below. A key that nobody listens to is logged, but still returns 0.
int NotificationManager::deleteFilter(NmHandleInfo* handle, Key key) {
    const auto found = listeners_.find(key);
    if (found == listeners_.end()) {
        logError(0x1601012A, "no filter for key 0x%x", key);
        return 0;
    }
    // Takes out every occurrence of the handle, which is why one removal undoes several additions.
    // Other handles stay in the list.
    std::erase(found->second, handle);
    if (found->second.empty()) listeners_.erase(found);
    std::erase(handle->filters, key);
    return 0;
}

int NotificationManager::select(NmHandleInfo* handle, const SelectNode& node) {
    if (handleSelect(handle, node) < 0) {
        logError(0x160100EC, "select failed with error 0x%x", errno);
        return fail(error_select);
    }
    // Records queued before the select have already spent their wake-up, so without this the task
    // would sleep until the next change. The lock held by ioctl keeps a change from slipping in
    // between.
    if (!handle->pending.empty()) wakeupReader(handle);
    return 0;
}

int NotificationManager::close(VxwDeviceContext* context) {
    TaskLock no_switch;
    auto* handle = static_cast<NmHandleInfo*>(context);
    // Each pass removes all entries of one key, so the loop ends as long as every key in `filters`
    // is also in listeners_; otherwise deleteFilter would return early and leave the vector as it
    // is. It has to run before the delete, or NotificationThrow would push into a freed handle.
    while (!handle->filters.empty())
        deleteFilter(handle, handle->filters.back());
    delete handle;
    return 0;
}

NotificationManager* manager = nullptr;

} // namespace

int nmInit() {
    // A repeated call keeps the manager, and with it the filters that are already set.
    if (!manager) manager = new NotificationManager;
    return 0;
}

int nmShutdown() {
    delete manager;
    manager = nullptr;
    return 0;
}

int nmThrow(Key key, int index, uint32_t value) {
    return manager ? manager->NotificationThrow(key, index, value) : 0;
}

int nmAddFilter(int descriptor, Key key) {
    return ioctl(descriptor, nm_add_filter, static_cast<intptr_t>(key));
}

int nmDelFilter(int descriptor, Key key) {
    return ioctl(descriptor, nm_remove_filter, static_cast<intptr_t>(key));
}

} // namespace vireo
