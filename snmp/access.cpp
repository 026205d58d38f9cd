#include "snmp/access.h"

#include "datastore/dm.h"
#include "net/ipconfig/host_access.h"
#include "settings/snmp.h"

#include <algorithm>
#include <string_view>

namespace vireo {

using namespace snmp;

namespace {

const sockaddr* senderOf(const Packet& packet) {
    return reinterpret_cast<const sockaddr*>(packet.source);
}

// Programs of the card itself. Packets from the wire that claim this address never get here.
bool isLoopback(const Packet& packet) {
    return packet.transport == udp_ipv4 && ipv4Of(senderOf(packet)) == loopback_ipv4;
}

bool passesAccessList(const Packet& packet) {
    const bool is_ip = packet.transport == udp_ipv4 || packet.transport == udp_ipv6;
    return !is_ip || validateIpHost(senderOf(packet));
}

void reportRefusal() {
    key_snmp_refused_somebody.set(true);
}

// A name that nobody has configured admits nobody.
bool isName(std::string_view given, const std::string& configured) {
    return !configured.empty() && given == configured;
}

bool isDefault(std::string_view given) {
    return given == default_community ||
           isName(given, static_cast<const char*>(dmGetContext(key_internal_community)));
}

bool mayRead(std::string_view name) {
    const std::string reader = getCommunity(), writer = setCommunity();
    const bool default_may = key_default_community_enabled.get();
    if (!default_may && reader.empty()) return false;
    if (default_may && (isDefault(name) || (name.empty() && (reader.empty() || writer.empty())))) return true;
    return isName(name, reader) || isName(name, writer);
}

bool mayWrite(std::string_view name) {
    const std::string writer = setCommunity();
    if (!writer.empty()) return name == writer;
    return key_default_community_enabled.get() && isDefault(name);
}

bool isRead(uint8_t type) {
    return type == pdu_get || type == pdu_get_next || type == pdu_get_bulk;
}

bool isAdmitted(const Packet& packet) {
    const std::string_view name(reinterpret_cast<const char*>(packet.community.data()),
                                packet.community.size());
    if (packet.type == pdu_response) return true; // the receiver of an inform has it
    if (!isRead(packet.type) && packet.type != pdu_set) return false;
    if (isLoopback(packet)) return true;
    if (!acceptsOldVersions()) return false;
    if (isRead(packet.type)) return mayRead(name);
    return oldVersionsWrite(key_snmp_access.get()) && mayWrite(name) && passesAccessList(packet);
}

} // namespace

std::string setCommunity() {
    return static_cast<const char*>(dmGetContext(key_set_community));
}

std::string getCommunity() {
    return static_cast<const char*>(dmGetContext(key_get_community));
}

bool acceptsOldVersions() {
    return key_snmp_access.get() != snmp_version_3_only;
}

bool acceptsVersion3() {
    return hasVersion3(key_snmp_access.get());
}

bool admitsCommunity(const Packet& packet) {
    if (isAdmitted(packet)) return true;
    reportRefusal();
    return false;
}

bool isOpenToDefaultCommunity(SessionValues& values) {
    const SnmpAccess access{values.word(key_snmp_access, snmp_version_3_only)};
    char writer[256] = ""; // not the name: whether there is one
    values.get(key_set_community, writer, sizeof writer, 0);
    return values.word(key_snmp_enabled) && oldVersionsWrite(access) &&
           values.word(key_default_community_enabled) && !writer[0];
}

// Of an encrypted message the type is only known later: then this is asked again.
bool admitsSender(const Packet& packet) {
    if (!acceptsVersion3() && packet.type != pdu_response && packet.type != pdu_report) return false;
    if (packet.type != pdu_set || passesAccessList(packet)) return true;
    reportRefusal();
    return false;
}

} // namespace vireo
