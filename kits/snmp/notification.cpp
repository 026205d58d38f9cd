/*
 * Collects bindings in memory of the list's own, and encodes them as traps or informs of version 1
 * and 2c. The typed adders build a Value and hand it to the general one, which makes the deep
 * copy. A failed allocation is remembered in the list, and both builders then refuse it, so a
 * caller can add everything and look at one result.
 */
#include "kits/snmp/notification.h"

#include "kits/snmp/request.h"

#include <algorithm>
#include <cstring>

namespace snmp {

void BindingList::add(Oid name, const Value& value) {
    if (count_ == room_) {
        // Room grows from 8 to 16 to 32. The outgrown array stays in the arena until the list is
        // destroyed.
        size_t room = room_ ? 2 * room_ : 8;
        Binding* larger = memory_.make<Binding>(room);
        if (!larger) {
            complete_ = false;
            return;
        }
        std::copy_n(bindings_, count_, larger);
        bindings_ = larger;
        room_ = room;
    }
    Binding& binding = bindings_[count_++];
    binding.name = memory_.copy(name);
    binding.value = value;
    // The plain assignment above still points at the caller's arcs and octets; these lines replace
    // both with copies.
    binding.value.oid = memory_.copy(value.oid);
    uint8_t* octets = static_cast<uint8_t*>(memory_.allocate(value.length));
    if (octets) std::copy_n(value.octets, value.length, octets);
    binding.value.octets = octets;
    // The arena's copy comes back empty when memory ran out, so a size that differs from the
    // original tells of a failure.
    if (!octets || binding.name.size() != name.size() || binding.value.oid.size() != value.oid.size())
        complete_ = false;
}

void BindingList::add(Oid name, int32_t value) {
    Value integer{.tag = tag_integer};
    integer.integer = value;
    add(name, integer);
}

void BindingList::add(Oid name, uint32_t value, uint8_t tag) {
    Value number{.tag = tag};
    number.number = value;
    add(name, number);
}

void BindingList::addIpAddress(Oid name, uint32_t network_order) {
    Value address{.tag = tag_ip_address};
    address.address = network_order;
    add(name, address);
}

void BindingList::addObjectId(Oid name, Oid value) {
    Value identifier{.tag = tag_oid};
    identifier.oid = value;
    add(name, identifier);
}

void BindingList::addString(Oid name, Bytes value, uint8_t tag) {
    Value string{.tag = tag};
    string.octets = value.data();
    string.length = value.size();
    add(name, string);
}

namespace {

int finish(Writer& out, uint8_t* buffer, const BindingList& list) {
    // Counting waits for this test, so a message that did not fit is not counted as sent.
    if (out.failed()) return -1;
    memmove(buffer, out.at(), out.size());
    list.engine.counters.snmp[snmpOutPkts]++;
    list.engine.counters.snmp[snmpOutTraps]++;
    return static_cast<int>(out.size());
}

} // namespace

int snmpd_build_trap_v1(uint8_t* out, int size, Bytes community, Oid enterprise, uint32_t agent_address,
                        int generic, int specific, uint32_t uptime, const BindingList& list) {
    if (!list.complete()) return -1;
    Writer writer(out, static_cast<size_t>(size));
    // Written from back to front, as in snmpd_encode. A version 1 trap has fields of its own in
    // place of a request id and error status, so writePdu cannot be used for it.
    for (size_t i = list.bindings().size(); i-- > 0;)
        writeBinding(writer, list.bindings()[i]);
    writer.wrap(tag_sequence, 0);
    writer.unsigned64(uptime, tag_timeticks);
    writer.integer(specific);
    writer.integer(generic);
    writer.octets({reinterpret_cast<const uint8_t*>(&agent_address), sizeof agent_address}, tag_ip_address);
    writer.oid(enterprise);
    writer.wrap(pdu_trap_v1, 0);
    writer.octets(community);
    writer.integer(version_1);
    writer.wrap(tag_sequence, 0);
    return finish(writer, out, list);
}

int snmpd_build_v2(uint8_t* out, int size, Bytes community, uint8_t type, int32_t request_id,
                   const BindingList& list) {
    if (!list.complete()) return -1;
    Packet packet;
    packet.version = version_2c;
    packet.type = type;
    packet.request_id = request_id;
    packet.community = community;
    Writer writer(out, static_cast<size_t>(size));
    for (size_t i = list.bindings().size(); i-- > 0;)
        writeBinding(writer, list.bindings()[i]);
    writePdu(writer, packet);
    // The result needs no look, because finish asks the writer itself. The engine can stay unset
    // in the packet, since writeMessage uses it for version 3 alone.
    writeMessage(writer, packet);
    return finish(writer, out, list);
}

} // namespace snmp
