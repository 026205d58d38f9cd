#pragma once

// A request on its way through the engine, and what the routines of a MIB report about its bindings.
//
// A routine is called with the binding it is to serve and reports exactly one result for it before it returns. It may
// take as long as it needs. One that reports nothing has failed (gen_err).

#include "kits/snmp/protocol.h"

namespace snmp {

class Engine;
struct Binding;
struct Leaf;
struct Packet;
struct SecurityState;

// The last arc of the object's name, what follows it in the requested name, and the binding.
using Method = void (*)(uint32_t last_match, int instance_count, const uint32_t* instance, Packet* packet,
                        Binding* binding);

struct Value {
    uint8_t tag = tag_none;
    union {
        int32_t integer;
        uint32_t number;  // Counter32, Gauge32, TimeTicks
        uint32_t address; // IpAddress, in network order
        uint64_t counter64 = 0;
    };
    const uint8_t* octets = nullptr; // octet strings and Opaque
    size_t length = 0;
    Oid oid;
};

struct Binding {
    Oid name;
    // In a SET the new value, which lies in the message. In a GET or GETNEXT it is for the routine to fill, through
    // the functions below or directly: octets and arcs then come from `snmpdMemoryAlloc`, and the engine frees them.
    Value value;

    // A routine's own memory, from the test phase of a SET to its end. The engine calls `release_private` once when
    // the request is done, or frees the block itself when there is no such routine.
    void* private_value = nullptr;
    void (*release_private)(Binding*) = nullptr;
    // The set routine leaves here what takes its change back; the engine calls it when a later binding fails.
    Method undo = nullptr;

    const Leaf* leaf = nullptr;
    uint32_t last_match = 0;
    Oid instance;
    Binding* next_in_group = nullptr; // see group_by_getproc_and_instance

    // The engine's notes on the present phase.
    bool reported = false;
    bool has_next = false, no_next = false;
    int32_t status = no_error;
    uint32_t* name_buffer = nullptr;
};

struct Packet {
    Engine* engine = nullptr;
    int32_t version = version_1;
    uint8_t type = 0;
    int32_t request_id = 0;
    int32_t error_status = 0; // in a GETBULK: non-repeaters
    int32_t error_index = 0;  // in a GETBULK: max-repetitions
    Bytes community;          // may hold zero bytes
    uint8_t source[longest_address] = {},
            local[longest_address] = {}; // kept here by the community and address hooks
    uint32_t transport = 0;
    void* private_block = nullptr; // the hooks' own, freed by the routine given to snmpdInitFinish
    Binding* bindings = nullptr;
    size_t binding_count = 0;

    // Version 3 only.
    Bytes security_name;
    int32_t security_model = 0, security_level = 0; // level: 1 neither, 2 authenticated, 3 encrypted too
    Bytes context_engine_id, context_name;
    int32_t message_id = 0;
    Bytes authoritative_engine_id;
    bool reportable = false;
    const SecurityState* security = nullptr; // the keys that the request came with: its reply keeps to them
    uint32_t changed_tables = 0;             // a bit for each version 3 table that the request changed
};

// The results of a get routine. `getproc_got_string` takes over a block from `snmpdMemoryAlloc`; length 0 is an empty
// string, with or without a block.
void getproc_got_int32(Packet* packet, Binding* binding, int32_t value);
void getproc_got_uint32(Packet* packet, Binding* binding, uint32_t value, uint8_t tag);
void getproc_got_uint64(Packet* packet, Binding* binding, uint64_t value);
void getproc_got_ip_address(Packet* packet, Binding* binding, uint32_t network_order);
void getproc_got_string(Packet* packet, Binding* binding, size_t length, uint8_t* block, uint8_t tag);
void getproc_got_object_id(Packet* packet, Binding* binding, size_t count, const uint32_t* arcs); // copies them
void getproc_nosuchins(Packet* packet, Binding* binding);
void getproc_error(Packet* packet, Binding* binding, int32_t status); // fails the whole request

// The results of a next routine. The instance follows the object's name; the engine then calls the get routine, unless
// the next routine reported the value too.
void nextproc_next_instance(Packet* packet, Binding* binding, size_t count, const uint32_t* arcs);
void nextproc_no_next(Packet* packet, Binding* binding);
void nextproc_error(Packet* packet, Binding* binding, int32_t status);

// The results of a SET's phases. An error in the test phase means that nothing is set.
void testproc_good(Packet* packet, Binding* binding);
void testproc_error(Packet* packet, Binding* binding, int32_t status);
void setproc_good(Packet* packet, Binding* binding);
void setproc_error(Packet* packet, Binding* binding, int32_t status);
void undoproc_good(Packet* packet, Binding* binding);
void undoproc_error(Packet* packet, Binding* binding, int32_t status);

// Chains to this binding, by `next_in_group`, all later ones that wait in the same phase for the same get and the same
// test routine with the same instance. The caller then reports a result for each of them, and is not called again for
// those.
void group_by_getproc_and_instance(Packet* packet, Binding* binding, int instance_count,
                                   const uint32_t* instance);

// Routines for objects that cannot be read, cannot be written, or have no instance but 0.
void null_get_async(uint32_t, int, const uint32_t*, Packet* packet, Binding* binding);
void null_next_async(uint32_t, int, const uint32_t*, Packet* packet, Binding* binding);
void null_test_async(uint32_t, int, const uint32_t*, Packet* packet, Binding* binding);
void null_set_async(uint32_t, int, const uint32_t*, Packet* packet, Binding* binding);
void std_next_async(uint32_t, int, const uint32_t*, Packet* packet, Binding* binding);

// The status as a reply of this version can carry it: the later ones have no place in version 1.
int32_t statusForVersion(int32_t version, int32_t status);

} // namespace snmp
