// What routines report. Everything is noted in the binding; the engine reads it when the routine has returned.

#include "kits/snmp/engine.h"
#include "kits/snmp/oid.h"

#include <algorithm>
#include <cassert>

namespace snmp {

namespace {

void report(Packet*, Binding* binding, int32_t status) {
    binding->reported = true;
    binding->status = status;
}

Value& newValue(Packet* packet, Binding* binding, uint8_t tag) {
    assert(packet->type != pdu_set); // there the value is the manager's
    releaseValue(packet->engine->hooks, binding->value);
    binding->reported = true;
    binding->value.tag = tag;
    return binding->value;
}

int32_t asError(int32_t status) {
    return status == no_error ? gen_err : status;
}

} // namespace

void releaseValue(Hooks& hooks, Value& value) {
    if (value.octets) hooks.snmpdMemoryFree(const_cast<uint8_t*>(value.octets));
    if (value.tag == tag_oid) hooks.snmpdMemoryFree(const_cast<uint32_t*>(value.oid.data()));
    value = Value();
}

void getproc_got_int32(Packet* packet, Binding* binding, int32_t value) {
    newValue(packet, binding, tag_integer).integer = value;
}

void getproc_got_uint32(Packet* packet, Binding* binding, uint32_t value, uint8_t tag) {
    newValue(packet, binding, tag).number = value;
}

void getproc_got_uint64(Packet* packet, Binding* binding, uint64_t value) {
    newValue(packet, binding, tag_counter64).counter64 = value;
}

void getproc_got_ip_address(Packet* packet, Binding* binding, uint32_t network_order) {
    newValue(packet, binding, tag_ip_address).address = network_order;
}

void getproc_got_string(Packet* packet, Binding* binding, size_t length, uint8_t* block, uint8_t tag) {
    Value& value = newValue(packet, binding, tag);
    value.octets = block;
    value.length = block ? length : 0;
}

void getproc_got_object_id(Packet* packet, Binding* binding, size_t count, const uint32_t* arcs) {
    uint32_t* copy = static_cast<uint32_t*>(packet->engine->hooks.snmpdMemoryAlloc(count * sizeof *arcs + 1));
    if (!copy || count > longest_oid) {
        packet->engine->hooks.snmpdMemoryFree(copy);
        return getproc_error(packet, binding, gen_err);
    }
    std::copy_n(arcs, count, copy);
    newValue(packet, binding, tag_oid).oid = {copy, count};
}

void getproc_nosuchins(Packet* packet, Binding* binding) {
    newValue(packet, binding, tag_no_such_instance);
}

void getproc_error(Packet* packet, Binding* binding, int32_t status) {
    report(packet, binding, asError(status));
}

void nextproc_next_instance(Packet*, Binding* binding, size_t count, const uint32_t* arcs) {
    Oid object = binding->leaf->name;
    binding->has_next = true;
    uint32_t* name = binding->name_buffer;
    if (object.size() + count > longest_oid) {
        binding->status = gen_err;
        return;
    }
    // The arcs may be those that the routine was given, which lie in this very buffer.
    std::copy_backward(arcs, arcs + count, name + object.size() + count);
    std::ranges::copy(object, name);
    binding->name = {name, object.size() + count};
    binding->instance = binding->name.subspan(object.size());
}

void nextproc_no_next(Packet*, Binding* binding) {
    binding->no_next = true;
}

void nextproc_error(Packet* packet, Binding* binding, int32_t status) {
    report(packet, binding, asError(status));
}

void testproc_good(Packet* packet, Binding* binding) {
    report(packet, binding, no_error);
}
void testproc_error(Packet* packet, Binding* binding, int32_t status) {
    report(packet, binding, asError(status));
}
void setproc_good(Packet* packet, Binding* binding) {
    report(packet, binding, no_error);
}
void setproc_error(Packet* packet, Binding* binding, int32_t status) {
    report(packet, binding, asError(status));
}
void undoproc_good(Packet* packet, Binding* binding) {
    report(packet, binding, no_error);
}
void undoproc_error(Packet* packet, Binding* binding, int32_t status) {
    report(packet, binding, asError(status));
}

void group_by_getproc_and_instance(Packet* packet, Binding* binding, int instance_count,
                                   const uint32_t* instance) {
    Oid wanted(instance, static_cast<size_t>(instance_count));
    Binding* last = binding;
    for (Binding* other = binding + 1; other < packet->bindings + packet->binding_count; other++) {
        if (other->reported || !other->leaf || other->leaf->get != binding->leaf->get) continue;
        if (other->leaf->test != binding->leaf->test || !equal(other->instance, wanted)) continue;
        last->next_in_group = other;
        last = other;
    }
    last->next_in_group = nullptr;
}

void null_get_async(uint32_t, int, const uint32_t*, Packet* packet, Binding* binding) {
    newValue(packet, binding, tag_no_such_object);
}

void null_next_async(uint32_t, int, const uint32_t*, Packet* packet, Binding* binding) {
    nextproc_no_next(packet, binding);
}

void null_test_async(uint32_t, int, const uint32_t*, Packet* packet, Binding* binding) {
    testproc_error(packet, binding, not_writable);
}

void null_set_async(uint32_t, int, const uint32_t*, Packet* packet, Binding* binding) {
    setproc_error(packet, binding, not_writable);
}

void std_next_async(uint32_t, int instance_count, const uint32_t*, Packet* packet, Binding* binding) {
    static constexpr uint32_t only = 0;
    if (instance_count == 0)
        nextproc_next_instance(packet, binding, 1, &only);
    else
        nextproc_no_next(packet, binding);
}

int32_t statusForVersion(int32_t version, int32_t status) {
    if (status < no_error || status > inconsistent_name) return gen_err;
    if (version != version_1 || status <= gen_err) return status;
    switch (status) {
    case wrong_type:
    case wrong_length:
    case wrong_encoding:
    case wrong_value:
    case inconsistent_value:
        return bad_value;
    case no_access:
    case no_creation:
    case authorization_error:
    case not_writable:
    case inconsistent_name:
        return no_such_name;
    default: // resource_unavailable, commit_failed, undo_failed
        return gen_err;
    }
}

} // namespace snmp
