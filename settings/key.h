#pragma once

// A key names one setting or one piece of run-time state in the data store. Its bits say what kind of value it
// has, whether the value survives a restart, and to which group it belongs:
//
//     31 persistent | 30 set-always | 27-29 value type | 24 always-persistent | 16-23 group | 0-15 item
//
// Every setting has one name, in the header of its topic in settings/. Counters and states that nobody sets are named
// where their owner is:
//
//     inline constexpr Setting<uint32_t> key_idle_timeout{0x8801102B}; // seconds until an idle client is closed

#include <cstdint>

namespace vireo {

using Key = uint32_t;

inline constexpr Key key_persistent = 0x80000000; // saved, and restored at the next start
inline constexpr Key key_set_always = 0x40000000; // every write counts as a change, also of the same value
inline constexpr Key key_always_persistent = 0x01000000; // also survives a cold reset, but not a wipe

inline constexpr Key key_type_mask = 0x38000000;
inline constexpr Key type_uint32 = 0x08000000;
inline constexpr Key type_struct = 0x10000000;     // a block of bytes
inline constexpr Key type_string = 0x18000000;     // its length counts the terminator
inline constexpr Key type_ip_address = 0x20000000; // IPv4, one word in network order
inline constexpr Key type_unicode = 0x28000000;    // a block of bytes that is text in a wide encoding

constexpr Key dmKeyType(Key key) {
    return key & key_type_mask;
}
constexpr bool isType(Key type, Key key) {
    return dmKeyType(key) == type;
}
constexpr bool isPersistent(Key key) {
    return key & key_persistent;
}
constexpr bool isSetAlways(Key key) {
    return key & key_set_always;
}
constexpr bool isAlwaysPersistent(Key key) {
    return key & key_always_persistent;
}
constexpr bool isWord(Key key) { // its value is one 32-bit word
    return isType(type_uint32, key) || isType(type_ip_address, key);
}

// A notification filter on this key gets the changes of the whole group.
constexpr Key groupKey(Key key) {
    return (key & 0x00FF0000) | 0xFFFF;
}

} // namespace vireo
