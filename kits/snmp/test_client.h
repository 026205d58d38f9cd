/*
 * Lets a test talk to the toy agent in short pieces of text. ask() has request() encode the
 * bindings into a datagram, hands it to the agent, and passes the answer to readPdu(), which turns
 * each binding back into text. arcs() and show() convert names in the two directions, add() and
 * showValue() convert values. Requests are built with the engine of the very agent that answers
 * them. No answer at all and an answer that cannot be read both leave `came` false.
 */
#pragma once

// A manager for tests: builds requests, and shows replies as text.

#include "kits/snmp/notification.h"
#include "kits/snmp/request.h"
#include "tests/snmp_toy/toy_agent.h"

#include <string>
#include <vector>

namespace snmp::test {

// A binding as it is written in tests: a name below the toy's enterprise (".1.0") or a whole one, and for a SET a value:
// "i5", "u5" (Gauge32), "s" with text, "o" with an identifier, "n" for null.
struct Asked {
    // "n" is the default because a request that only reads still carries a null value in each
    // binding.
    std::string name, value = "n";
};

// The defaults describe a request without an answer. ask() sets size to the length of the whole
// datagram; readPdu() alone leaves it at 0.
struct Reply {
    bool came = false;
    int type = 0;
    int32_t request_id = 0, status = 0, index = 0;
    std::vector<std::string> bindings; // ".1.0=i5"; exceptions are "noSuchObject" and so on
    size_t size = 0;

    std::string all() const {
        std::string text;
        for (const std::string& binding : bindings)
            text += (text.empty() ? "" : " ") + binding;
        return text;
    }
};

// The name must be a valid identifier that is not empty: the count from parseOid() is used as it
// comes.
inline std::vector<uint32_t> arcs(const std::string& name) {
    uint32_t buffer[longest_oid];
    int count = parseOid((name[0] == '.' ? TOY_ENTERPRISE + name : name).c_str(), buffer);
    return {buffer, buffer + count};
}

inline std::string show(Oid name) {
    static const std::vector<uint32_t> enterprise = arcs(TOY_ENTERPRISE);
    std::string text;
    for (uint32_t arc : startsWith(name, enterprise) ? name.subspan(enterprise.size()) : name)
        text += "." + std::to_string(arc);
    // The loop puts a dot before each arc. Below the enterprise it stays, as the mark that arcs()
    // looks for; in a whole name it is cut off, so .1.3.6 becomes "1.3.6".
    return startsWith(name, enterprise) ? text : text.substr(1);
}

inline std::string showValue(Reader& reader) {
    uint8_t tag = reader.nextTag();
    uint32_t buffer[longest_oid];
    switch (tag) {
    case tag_integer:
        return "i" + std::to_string(reader.integer());
    case tag_counter32:
        return "c" + std::to_string(reader.unsigned32(tag));
    case tag_gauge32:
        return "u" + std::to_string(reader.unsigned32(tag));
    case tag_timeticks:
        // The value is read only to move the reader past it, and the text is a plain "t", so a
        // test can compare it without knowing the time.
        return reader.unsigned32(tag), "t";
    case tag_counter64:
        return "C" + std::to_string(reader.unsigned64(tag));
    case tag_oid: {
        size_t count = reader.oid(buffer);
        return "o" + show({buffer, count});
    }
    case tag_no_such_object:
        // Exceptions have no value, but the element must still be consumed before the next read.
        return reader.element(tag), "noSuchObject";
    case tag_no_such_instance:
        return reader.element(tag), "noSuchInstance";
    case tag_end_of_mib_view:
        return reader.element(tag), "endOfMibView";
    default: {
        Bytes octets = reader.anyElement(&tag);
        std::string text = tag == tag_null ? "n" : tag == tag_ip_address ? "a" : "s";
        for (uint8_t octet : octets)
            text += tag == tag_ip_address ? std::to_string(octet) + "." : std::string(1, octet);
        return text;
    }
    }
}

// The reader must stand at the PDU, with version and community already behind it.
inline Reply readPdu(Reader message) {
    Reply reply;
    reply.type = message.nextTag();
    Reader pdu = message.open(message.nextTag());
    reply.request_id = pdu.integer();
    reply.status = pdu.integer();
    reply.index = pdu.integer();
    Reader list = pdu.open(tag_sequence);
    // The test for failure ends the loop on a damaged list, which might otherwise not reach its
    // end.
    while (!list.atEnd() && !list.failed()) {
        Reader binding = list.open(tag_sequence);
        uint32_t buffer[longest_oid];
        size_t count = binding.oid(buffer);
        std::string value = showValue(binding);
        reply.bindings.push_back(show({buffer, count}) + "=" + value);
    }
    reply.came = !pdu.failed() && !list.failed();
    return reply;
}

inline void add(BindingList& list, const Asked& asked) {
    std::vector<uint32_t> name = arcs(asked.name);
    // The value needs at least its type letter: substr(1) throws on an empty string.
    std::string value = asked.value.substr(1);
    Bytes octets(reinterpret_cast<const uint8_t*>(value.data()), value.size());
    if (asked.value[0] == 'i') return list.add(name, static_cast<int32_t>(std::stol(value)));
    if (asked.value[0] == 'u') return list.add(name, static_cast<uint32_t>(std::stoul(value)), tag_gauge32);
    if (asked.value[0] == 'o') return list.addObjectId(name, arcs(value));
    list.addString(name, octets, asked.value[0] == 's' ? tag_octets : tag_null);
}

inline std::vector<uint8_t> request(toy::Agent& toy, int version, uint8_t type, const std::string& community,
                                    const std::vector<Asked>& asked, int non_repeaters = 0,
                                    int repetitions = 0) {
    BindingList list(toy.engine);
    for (const Asked& binding : asked)
        add(list, binding);
    Packet packet;
    packet.engine = &toy.engine;
    packet.version = version;
    packet.type = type;
    packet.request_id = 4711;
    // GETBULK carries non-repeaters and repetitions in the places where other PDUs have error
    // status and error index. For other requests both stay 0.
    packet.error_status = non_repeaters;
    packet.error_index = repetitions;
    packet.community = {reinterpret_cast<const uint8_t*>(community.data()), community.size()};
    // The packet only points at the bindings and the community, so the list and the string must
    // live until the encoding is done.
    packet.bindings = list.bindings().data();
    packet.binding_count = list.bindings().size();
    // The buffer starts at the largest size and is then cut to the length that the encoder
    // returns.
    std::vector<uint8_t> datagram(largest_message);
    datagram.resize(static_cast<size_t>(toy.engine.snmpd_encode(&packet, datagram.data(), largest_message)));
    return datagram;
}

inline Reply ask(toy::Agent& toy, int version, uint8_t type, const std::vector<Asked>& asked,
                 int non_repeaters = 0, int repetitions = 0) {
    std::vector<uint8_t> answer =
        toy.ask(request(toy, version, type, "private", asked, non_repeaters, repetitions));
    if (answer.empty()) return {};
    Reader message = Reader(answer).open(tag_sequence);
    // Version and community are read only to get to the PDU, which fits messages of versions 1 and
    // 2c; a version 3 message is laid out differently.
    message.integer();
    message.element(tag_octets);
    Reply reply = readPdu(message);
    reply.size = answer.size();
    return reply;
}

} // namespace snmp::test
