#include "kits/snmp/notification.h"

#include "kits/snmp/request.h"

#include <algorithm>
#include <cstring>

namespace snmp {

Value* BindingList::add(Oid name, uint8_t tag) {
    if (count_ == room_) {
        size_t room = room_ ? 2 * room_ : 8;
        Binding* larger = memory_.make<Binding>(room);
        if (!larger) return complete_ = false, nullptr;
        std::copy_n(bindings_, count_, larger);
        bindings_ = larger;
        room_ = room;
    }
    Binding& binding = bindings_[count_];
    binding.name = memory_.copy(name);
    if (binding.name.size() != name.size()) return complete_ = false, nullptr;
    binding.value.tag = tag;
    count_++;
    return &binding.value;
}

void BindingList::add(Oid name, int32_t value) {
    if (Value* place = add(name, tag_integer)) place->integer = value;
}

void BindingList::add(Oid name, uint32_t value, uint8_t tag) {
    if (Value* place = add(name, tag)) place->number = value;
}

void BindingList::addIpAddress(Oid name, uint32_t network_order) {
    if (Value* place = add(name, tag_ip_address)) place->address = network_order;
}

void BindingList::addObjectId(Oid name, Oid value) {
    Value* place = add(name, tag_oid);
    if (!place) return;
    place->oid = memory_.copy(value);
    if (place->oid.size() != value.size()) complete_ = false;
}

void BindingList::addString(Oid name, Bytes value, uint8_t tag) {
    Value* place = add(name, tag);
    if (!place) return;
    uint8_t* copy = static_cast<uint8_t*>(memory_.allocate(value.size()));
    if (copy) std::ranges::copy(value, copy);
    complete_ = complete_ && copy;
    place->octets = copy;
    place->length = copy ? value.size() : 0;
}

namespace {

int finish(Writer& out, uint8_t* buffer, const BindingList& list) {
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
    writeMessage(writer, packet);
    return finish(writer, out, list);
}

} // namespace snmp
