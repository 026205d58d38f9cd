// SNMP-FRAMEWORK-MIB and SNMP-MPD-MIB: the engine itself, and what it counts.

#include "kits/snmp/security_mibs.h"
#include "kits/snmp/table_mib.h"

#include <algorithm>

namespace snmp {

// The octets are copied because a value's block is freed later, by releaseValue, while the
// caller's bytes may be a local array, as in answerMask. The extra byte keeps the allocation above
// zero for an empty string. Without memory the binding gets gen_err.
void answerOctets(Packet* packet, Binding* binding, Bytes octets) {
    uint8_t* block = static_cast<uint8_t*>(packet->engine->hooks.snmpdMemoryAlloc(octets.size() + 1));
    if (!block) return getproc_error(packet, binding, gen_err);
    std::ranges::copy(octets, block);
    getproc_got_string(packet, binding, octets.size(), block, tag_octets);
}

void answerOid(Packet* packet, Binding* binding, Oid name) {
    getproc_got_object_id(packet, binding, name.size(), name.data());
}

void answerMask(Packet* packet, Binding* binding, const Subtree& subtree) {
    uint8_t octets[sizeof subtree.mask];
    // The top byte goes first: a mask of 0xFFA00000 with a mask_length of 2 is answered as FF A0.
    // The bytes after mask_length are computed but not sent.
    for (size_t i = 0; i < sizeof octets; i++)
        octets[i] = static_cast<uint8_t>(subtree.mask >> 8 * (3 - i));
    answerOctets(packet, binding, {octets, subtree.mask_length});
}

// Whatever the subtree refuses is reported to the manager as a wrong length.
int32_t setMask(Subtree* subtree, const Value& value) {
    return subtree->setMask({value.octets, value.length}) ? no_error : wrong_length;
}

int32_t setFamilyType(uint8_t* type, const Value& value) {
    // Tested before the value is narrowed to a byte, where 257 would turn into 1. A refused value
    // leaves the old type in place.
    if (value.integer != included && value.integer != excluded) return wrong_value;
    *type = static_cast<uint8_t>(value.integer);
    return no_error;
}

namespace {

// These numbers must agree with the first strings in engine_objects, because one routine serves
// the four objects and tells them apart by number alone.
enum EngineObject { engine_id = 1, engine_boots = 2, engine_time = 3, engine_max_message_size = 4 };

void engineGet(uint32_t object, int, const uint32_t*, Packet* packet, Binding* binding) {
    Version3& v3 = version3(packet);
    switch (object) {
    case engine_id:
        return answerOctets(packet, binding, v3.engineId());
    case engine_boots:
        return getproc_got_int32(packet, binding, static_cast<int32_t>(v3.engineBoots()));
    case engine_time:
        return getproc_got_int32(packet, binding, static_cast<int32_t>(v3.engineTime()));
    default:
        return getproc_got_int32(packet, binding, largest_message);
    }
}

// The object's number is the index into the counters, so the numbers in mpd_objects and the places
// in counters.mpd have to stay in step.
void mpdGet(uint32_t object, int, const uint32_t*, Packet* packet, Binding* binding) {
    getproc_got_uint32(packet, binding, packet->engine->counters.mpd[object], tag_counter32);
}

constexpr Routines engine_routines{.get = engineGet}, mpd_routines{.get = mpdGet};

constexpr Object engine_objects[] = {
    {"1", "snmpEngineID", access_read, tag_octets, &engine_routines},
    {"2", "snmpEngineBoots", access_read, tag_integer, &engine_routines},
    {"3", "snmpEngineTime", access_read, tag_integer, &engine_routines},
    {"4", "snmpEngineMaxMessageSize", access_read, tag_integer, &engine_routines},
};

constexpr Object mpd_objects[] = {
    {"1", "snmpUnknownSecurityModels", access_read, tag_counter32, &mpd_routines},
    {"2", "snmpInvalidMsgs", access_read, tag_counter32, &mpd_routines},
    {"3", "snmpUnknownPDUHandlers", access_read, tag_counter32, &mpd_routines},
};

} // namespace

const Mib snmp_framework_mib{"1.3.6.1.6.3.10.2.1", engine_objects};
const Mib snmp_mpd_mib{"1.3.6.1.6.3.11.2.1", mpd_objects};

} // namespace snmp
