#pragma once

// The data store for programs of the older API: one read and one write call with the kind of value as an argument, and an event
// channel on which a program hears of changes and which it waits for together with its sockets. The `qvData` family answers
// platform result codes, the `qvNgData` family -1 with `errno`.

#include "datastore/typed_access.h"
#include "older_api/resource.h"

namespace vireo {

inline constexpr int data_no_key = int(0x80000005);
inline constexpr int data_length = int(0x80000015);  // value too long, or buffer too small
inline constexpr int data_value = int(0x8000000B);   // not a value that the key accepts
inline constexpr int data_refused = int(0x80000008); // by the key's validator
inline constexpr int data_failed = int(0x80000001);
inline constexpr int data_type = int(0x80000004); // unknown type in a write; also: the event device failed

int qvDataGet(Key key, uint32_t type, void* buffer, int size); // the length read, or a code above
int qvDataMGet(Key key, uint32_t type, void* buffer, int size, int index);
int qvDataSet(Key key, uint32_t type, const void* value, int length); // 0, changed or not, or a code above
int qvDataMSet(Key key, uint32_t type, const void* value, int length, int index);
int qvDataIncrement(Key key, int delta); // 0 or data_failed
int qvDataMIncrement(Key key, int delta, int index);

// `errno` 22 for a null buffer, an unknown type, key or value; 101 for any other failure.
int qvNgDataGet(Key key, uint32_t type, void* buffer, int size);
int qvNgDataMGet(Key key, uint32_t type, void* buffer, int size, int index);
int qvNgDataSet(Key key, uint32_t type, const void* value, int length);
int qvNgDataMSet(Key key, uint32_t type, const void* value, int length, int index);
int qvNgDataIncrement(Key key, int delta); // the number of handles notified
int qvNgDataMIncrement(Key key, int delta, int index);

// A channel of data-store changes, a resource of the platform's wait handles. `groupKey(key)` registers a whole group.
// All return 0, `data_type` (0x80000004) when the device fails, or 0x90110008 for a record that is no event channel.
int qvEventOpen(vireo_resource_t** channel);
int qvEventRegister(vireo_resource_t* channel, Key key);
int qvEventUnregister(vireo_resource_t* channel, Key key);
int qvEventRead(vireo_resource_t* channel, qvEvent_t* event); // all zero when nothing is pending
int qvEventClose(vireo_resource_t** channel);

} // namespace vireo
