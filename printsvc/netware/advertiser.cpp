#include "printsvc/netware/advertiser.h"

#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "platform/bytes.h"
#include "platform/errors.h"
#include "platform/io.h"
#include "platform/task.h"
#include "printsvc/netware/configuration.h"
#include "printsvc/netware/sap.h"
#include "settings/system.h"

#include <algorithm>
#include <cstdio>
#include <string>
#include <utility>

namespace vireo {

namespace {

constexpr uint16_t own_type = 0x030C, any_type = 0xFFFF, own_socket = 0x400C;
constexpr size_t identity_size = 50;

// As management stations read it: a key for each frame type, in this order.
constexpr Key identity_keys[] = {0x10037000, 0x10037001, 0x10037002, 0x10037003};
constexpr uint8_t identified_types[] = {ipx_802_2, ipx_802_3, ipx_ethernet_ii, ipx_snap};

// The type of service, and a name that tools take apart: station, port, model, unit.
std::string identity(uint8_t frame_type) {
    constexpr uint8_t codes[] = {0, 0, 3, 1, 2}; // by frame type
    constexpr uint8_t has_no_mode = 0x80;
    uint8_t mac[6] = {};
    dmGetStruct(key_mac_address, mac, sizeof mac);
    const int port = codes[frame_type] | (netwareRecord().mode == netware_none ? has_no_mode : 0);
    char station[sizeof mac * 2 + 5];
    std::snprintf(station, sizeof station, "%02X%02X%02X%02X%02X%02X%02XXX", mac[0], mac[1], mac[2], mac[3],
                  mac[4], mac[5], port);
    std::string bytes = RequestBytes().word(own_type).bytes(station).bytes(netwareRecord().unit_name).all();
    bytes.resize(identity_size);
    return bytes;
}

int getIdentity(void*, void* buffer, Key key, int, int) {
    const std::string bytes = identity(identified_types[std::ranges::find(identity_keys, key) - identity_keys]);
    std::copy(bytes.begin(), bytes.end(), static_cast<char*>(buffer));
    return 0;
}

class Advertiser final : public SwitchedService {
public:
    Advertiser() : SwitchedService(sap_switch, {key_ipx_state, key_sap_interval, key_netware_frame_type}) {}

private:
    void start() override;
    void serve() override;
    void stop() override;
    void onChange(const Notification&) override { next_at_ = 0; }

    void tell(SapPacket kind, const sockaddr_nw& to, uint16_t hops) const;
    void tellEverybody(uint16_t hops) const;
    void answer() const;

    int descriptor_ = -1;
    uint64_t next_at_ = 0; // a tick
    uint32_t told_on_ = any_frame_type;
    // By frame type. What was told is taken back, whatever its name is now.
    std::string identities_[ipx_frame_types + 1];
};

void Advertiser::start() {
    for (const uint8_t type : identified_types)
        identities_[type] = identity(type);
    told_on_ = key_netware_frame_type.get();
    descriptor_ = sapOpen(sap_socket);
    if (descriptor_ < 0) logError(0x32030001, "NetWare stations cannot find the card by name (%d)", errno);
    next_at_ = 0;
}

void Advertiser::tell(SapPacket kind, const sockaddr_nw& to, uint16_t hops) const {
    sockaddr_nw own{.snw_frame_type = to.snw_frame_type};
    if (ioctl(descriptor_, ipx_get_address, &own) < 0 || !own.snw_network) return;
    own.snw_socket = swap16(own_socket);
    const std::string_view address(reinterpret_cast<const char*>(&own.snw_network), 12);
    const std::string packet =
        RequestBytes().word(kind).bytes(identities_[to.snw_frame_type]).bytes(address).word(hops).all();
    sendto(descriptor_, packet.data(), int(packet.size()), 0, reinterpret_cast<const sockaddr*>(&to),
           sizeof to);
}

void Advertiser::tellEverybody(uint16_t hops) const {
    for (const uint8_t type : identified_types) {
        if (told_on_ != any_frame_type && told_on_ != type) continue;
        sockaddr_nw everybody{.snw_socket = swap16(sap_socket), .snw_frame_type = type};
        std::fill(std::begin(everybody.snw_node), std::end(everybody.snw_node), uint8_t{0xFF});
        tell(sap_general_answer, everybody, hops);
    }
}

void Advertiser::answer() const {
    char packet[66];
    sockaddr_nw from;
    int from_length = sizeof from;
    const int length = recvfrom(descriptor_, packet, sizeof packet, message_no_wait,
                                reinterpret_cast<sockaddr*>(&from), &from_length);
    const ReplyBytes query{{packet, size_t(std::max(length, 0))}};
    const uint16_t kind = query.word(0), type = query.word(2);
    if (query.size() < 4 || (kind != sap_general_query && kind != sap_nearest_query)) return;
    if (type == own_type || type == any_type) tell(SapPacket(kind + 1), from, 1);
}

void Advertiser::serve() {
    const uint32_t interval = netwareRecord().sap_interval; // 0: told once
    if (told_on_ != key_netware_frame_type.get()) {
        tellEverybody(sap_out_of_reach);
        told_on_ = key_netware_frame_type.get();
    }
    if (key_ipx_state.get() == ipx_known && tick64Get() >= next_at_) {
        tellEverybody(1);
        next_at_ = interval ? tickIn(interval) : UINT64_MAX;
    }
    if (key_ipx_state.get() == ipx_known && next_at_ != UINT64_MAX) changes_.until(next_at_);
    if (descriptor_ >= 0) changes_.toRead(descriptor_);
    wait();
    if (descriptor_ >= 0 && changes_.canRead(descriptor_)) answer();
}

void Advertiser::stop() {
    tellEverybody(sap_out_of_reach);
    if (descriptor_ >= 0) close(std::exchange(descriptor_, -1));
}

} // namespace

int sapNovInit() {
    sap_switch.create();
    int result = 0;
    for (const Key key : identity_keys)
        result |= dmCreateStruct(key, getIdentity, nullptr, nullptr, nullptr, identity_size, nullptr);
    return result;
}

int sapNovActv() {
    return startService("tSapTask", new Advertiser);
}

} // namespace vireo
