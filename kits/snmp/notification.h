#pragma once

// Traps and informs of version 1 and 2c: a list of bindings, and the messages made of it. The caller owns the bytes, so
// that it can send an inform again. What version 3 sends is in version3.h.

#include "kits/snmp/engine.h"

namespace snmp {

class BindingList {
public:
    explicit BindingList(Engine& engine) : engine(engine), memory_(engine.hooks) {}

    // The list copies names and values.
    void add(Oid name, const Value& value);
    void add(Oid name, int32_t value);
    void add(Oid name, uint32_t value, uint8_t tag); // Counter32, Gauge32, TimeTicks
    void addString(Oid name, Bytes value, uint8_t tag = tag_octets);
    void addObjectId(Oid name, Oid value);
    void addIpAddress(Oid name, uint32_t network_order);

    bool complete() const { return complete_; } // false when there was no memory for one of them
    std::span<Binding> bindings() const { return {bindings_, count_}; }

    Engine& engine;

private:
    Arena memory_;
    Binding* bindings_ = nullptr;
    size_t count_ = 0, room_ = 0;
    bool complete_ = true;
};

enum GenericTrap {
    trap_cold_start = 0,
    trap_warm_start = 1,
    trap_link_down = 2,
    trap_link_up = 3,
    trap_authentication_failure = 4,
    trap_egp_neighbor_loss = 5,
    trap_enterprise_specific = 6,
};

// Both return the message's length, or -1 when it does not fit into `size` bytes or the list is not complete. Each
// message counts as sent.
int snmpd_build_trap_v1(uint8_t* out, int size, Bytes community, Oid enterprise, uint32_t agent_address,
                        int generic, int specific, uint32_t uptime, const BindingList& list);

// `type` is pdu_trap or pdu_inform. The first two bindings are sysUpTime.0 and snmpTrapOID.0.
int snmpd_build_v2(uint8_t* out, int size, Bytes community, uint8_t type, int32_t request_id,
                   const BindingList& list);

} // namespace snmp
