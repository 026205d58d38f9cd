// Counters of the port and of the protocols, with plain names.

#include "datastore/dm.h"
#include "net/stack/mib2.h"
#include "platform/heap.h"
#include "settings/card.h"
#include "settings/network_port.h"
#include "web/home.h"
#include "web/page.h"

#include <cstdarg>
#include <span>

namespace vireo {

using namespace http;

namespace {

struct PortCounter {
    int name;
    Key key;
};
constexpr PortCounter received[] = {
    {text_web_packets, key_port_in_packets},       {text_web_bytes, key_port_in_octets},
    {text_web_unicast, key_port_in_unicasts},      {text_web_multicast, key_port_in_non_unicasts},
    {text_web_crc_errors, key_port_in_crc_errors}, {text_web_framing_errors, key_port_in_framing_errors},
    {text_web_lost, key_port_in_missed},
};
constexpr PortCounter sent[] = {
    {text_web_packets, key_port_out_packets},
    {text_web_bytes, key_port_out_octets},
    {text_web_unicast, key_port_out_unicasts},
    {text_web_multicast, key_port_out_non_unicasts},
    {text_web_errors, key_port_out_errors},
    {text_web_collisions, key_port_out_collisions},
    {text_web_late_collisions, key_port_out_late_collisions},
};

struct ProtocolCounter {
    int name, number; // of the object in its group
};
constexpr ProtocolCounter ip_counters[] = {{text_web_received, 3},
                                           {text_web_errors, 4},
                                           {text_web_sent, 10},
                                           {text_web_no_routes, 12},
                                           {text_web_fragments, 14}};
constexpr ProtocolCounter icmp_counters[] = {{text_web_received, 1}, {text_web_errors, 2}, {text_web_sent, 14}};
constexpr ProtocolCounter tcp_counters[] = {
    {text_web_opened, 5},    {text_web_accepted, 6}, {text_web_failed_count, 7},   {text_web_open_now, 9},
    {text_web_received, 10}, {text_web_sent, 11},    {text_web_segments_again, 12}};
constexpr ProtocolCounter udp_counters[] = {
    {text_web_received, 1}, {text_web_no_port, 2}, {text_web_errors, 3}, {text_web_sent, 4}};

struct Group {
    const char* name;
    M2Group (*values)();
    std::span<const ProtocolCounter> counters;
};
constexpr Group groups[] = {{"IP", m2IpGroupInfoGet, ip_counters},
                            {"ICMP", m2IcmpGroupInfoGet, icmp_counters},
                            {"TCP", m2TcpGroupInfoGet, tcp_counters},
                            {"UDP", m2UdpGroupInfoGet, udp_counters}};

template<class Row>
const Row* rowOf(EwsContext* context, std::span<const Row> rows) {
    const auto number = static_cast<size_t>(ewsContextIteratorN(context));
    return number <= rows.size() ? &rows[number - 1] : nullptr;
}

} // namespace

static const PortCounter* portCounterOf(EwsContext* context, bool is_sent) {
    return rowOf<PortCounter>(context, is_sent ? std::span<const PortCounter>(sent) : received);
}
bool portCounterRow(EwsContext* context, bool is_sent) {
    return portCounterOf(context, is_sent) != nullptr;
}
std::string portCounterName(EwsContext* context, bool is_sent) {
    return ztwebGetNlsStr(context, portCounterOf(context, is_sent)->name);
}
std::string portCounter(EwsContext* context, bool is_sent) {
    return std::to_string(dmGetUint32D(portCounterOf(context, is_sent)->key, 0));
}

bool protocolCounterRow(EwsContext* context, int group) {
    return rowOf(context, groups[group].counters) != nullptr;
}
std::string protocolCounterName(EwsContext* context, int group) {
    return ztwebGetNlsStr(context, rowOf(context, groups[group].counters)->name);
}
std::string protocolCounter(EwsContext* context, int group) {
    const int number = rowOf(context, groups[group].counters)->number;
    return std::to_string(groups[group].values()[static_cast<size_t>(number)]);
}

// ------------------------------------------------------------------------------------------------------------- memory

namespace {

struct Lines {
    std::string text;
    __attribute__((format(printf, 2, 3))) void add(const char* format, ...) {
        char line[128];
        va_list arguments;
        va_start(arguments, format);
        std::vsnprintf(line, sizeof line, format, arguments);
        va_end(arguments);
        text.append(line).append("\n");
    }
    void figure(const char* name, uint32_t value) { add("    %-10s = 0x%08x, (%u)", name, value, value); }
};

} // namespace

// The shared memory of the product is the card's heap; what has no counterpart here is 0.
std::string memory_info() {
    const uint32_t used = dmGetUint32D(key_heap_allocated, 0), free = dmGetUint32D(key_heap_free, 0);
    Lines lines;
    for (const char* kind : {" Code Ram Statistics ", " Shared Ram Statistics "}) {
        const bool is_heap = kind[1] == 'S';
        lines.add("%s", kind);
        lines.figure("Min Avail", 0);
        lines.figure("High Water", is_heap ? used : 0);
        lines.figure("Free", is_heap ? free : 0);
        lines.figure("In use", is_heap ? used : 0);
        lines.figure("Total", is_heap ? used + free : 0);
    }
    lines.add(" FP Cluster Pool Table");
    lines.add("  Driver %s%2u", dmGetText(key_driver_name).c_str(), dmGetUint32D(key_driver_unit, 0));
    return lines.text;
}

} // namespace vireo
