#pragma once

// Notifications tell tasks that data-store values changed. A task opens the device, adds a filter for each key
// (or group of keys) that it cares about, and waits on the descriptor together with its sockets and pipes. Each
// change queues one record:
//
//     int changes = open(nm_device, open_read_only);
//     nmAddFilter(changes, key_idle_timeout);
//     ... select ...
//     for (Notification change; nmRead(changes, &change);) apply(change);

#include "platform/io.h"
#include "settings/key.h"

namespace vireo {

inline constexpr char nm_device[] = "/dev/nm";

// What `read` gives, 16 bytes at a time. It never waits: 0 when nothing is pending.
struct Notification {
    Key key;
    uint32_t index; // the instance
    uint32_t task;  // who made the change
    uint32_t value; // the new value of 32-bit keys and addresses; 0 for other types, and after an increment
};
static_assert(sizeof(Notification) == 16);

inline bool nmRead(int descriptor, Notification* change) { // false: nothing is pending, or a bad descriptor
    return read(descriptor, change, sizeof *change) == sizeof *change;
}

// The same key added twice gives two records for each change; one removal takes both away. `groupKey(key)`
// stands for the key's whole group. 0, or -1.
inline constexpr int nm_add_filter = 0x78, nm_remove_filter = 0x79;
int nmAddFilter(int descriptor, Key key);
int nmDelFilter(int descriptor, Key key);

// Notifies a change without storing anything. Returns the number of records queued.
int nmThrow(Key key, int index, uint32_t value);

int nmInit(); // start-up only, before the data store
int nmShutdown();

} // namespace vireo
