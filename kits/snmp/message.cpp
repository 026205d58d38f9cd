// How values, PDUs and messages are written.

#include "kits/snmp/request.h"

namespace snmp {

namespace {

void writeValue(Writer& out, const Value& value) {
    switch (value.tag) {
    case tag_integer:
        return out.integer(value.integer);
    case tag_counter32:
    case tag_gauge32:
    case tag_timeticks:
        return out.unsigned64(value.number, value.tag);
    case tag_counter64:
        return out.unsigned64(value.counter64, value.tag);
    case tag_ip_address:
        // The address goes out as its bytes lie in memory, so it must already be in network order.
        return out.octets({reinterpret_cast<const uint8_t*>(&value.address), sizeof value.address}, value.tag);
    case tag_octets:
    case tag_opaque:
        return out.octets({value.octets, value.length}, value.tag);
    case tag_oid:
        return out.oid(value.oid);
    default: // null and the three exceptions
        return out.null(value.tag == tag_none ? uint8_t{tag_null} : value.tag);
    }
}

} // namespace

// The value is written before the name because the writer grows towards the front. With 30 bytes
// there before and 42 after, the sequence is put around the newest 12.
void writeBinding(Writer& out, const Binding& binding) {
    size_t before = out.size();
    writeValue(out, binding.value);
    out.oid(binding.name);
    out.wrap(tag_sequence, before);
}

// Wrapping from 0 takes in all that the writer holds, so at this point it may hold nothing but the
// bindings.
void writePdu(Writer& out, const Packet& packet) {
    out.wrap(tag_sequence, 0);
    out.integer(packet.error_index);
    out.integer(packet.error_status);
    out.integer(packet.request_id);
    out.wrap(packet.type, 0);
}

bool writeMessage(Writer& out, const Packet& packet) {
    if (packet.version == version_3)
        return packet.engine->version3 && packet.engine->version3->write(out, packet);
    // The community and version come after the PDU here, and so stand before it in the message.
    out.octets(packet.community);
    out.integer(packet.version);
    out.wrap(tag_sequence, 0);
    return !out.failed();
}

} // namespace snmp
