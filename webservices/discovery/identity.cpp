#include "webservices/discovery/identity.h"

#include "datastore/crypto.h"
#include "datastore/dm.h"
#include "net/sockets/address_text.h"
#include "settings/addresses.h"
#include "settings/device.h"
#include "settings/discovery.h"
#include "settings/ipv6.h"
#include "settings/names.h"
#include "settings/web_services.h"
#include "webservices/discovery/discovery.h"

namespace vireo {

StationAddress stationAddress(Key key) {
    StationAddress address{};
    if (dmGetStruct(key, &address) < 0) address = {};
    return address;
}

static std::string hexadecimal(const char* digit_pair, const uint8_t* bytes, int count) {
    std::string text;
    for (int i = 0; i < count; ++i) {
        char pair[4];
        snprintf(pair, sizeof pair, digit_pair, bytes[i]);
        text += pair;
    }
    return text;
}

// Random digits, and the card's own address at the end
std::string newIdentifier() {
    uint8_t random[10] = {};
    randomBytes(random, sizeof random);
    std::string digits = hexadecimal("%02X", random, sizeof random);
    for (const size_t hyphen : {8u, 13u, 18u})
        digits.insert(hyphen, 1, '-');
    return "uuid:" + digits + "-" + hexadecimal("%02X", stationAddress(key_default_mac_record).bytes, 6);
}

const std::string& ownEndpoint() {
    static std::string endpoint;
    if (endpoint.empty()) endpoint = newIdentifier();
    return endpoint;
}

DeviceDetails ownDetails() {
    DeviceDetails device;
    const StationAddress station = stationAddress(key_mac_address_record);
    if (station.length == 6 || station.length == 8)
        device.hardware_address = hexadecimal("%02x", station.bytes, 6);
    char text[ipv6_text_size];
    inet_ntoa_b(key_ip_address.get(), text);
    device.ipv4_address = text;
    for (int i = 0; i < most_ipv6_addresses; ++i) {
        qvIPv6AddrInfo_t address;
        if (dmGetStruct(key_ipv6_addresses, &address, i) < 0 || address.state != 1) continue;
        device.ipv6_addresses.emplace_back(inet_ntop(family_ipv6, address.address, text, sizeof text));
    }
    device.host_name = key_host_name.get();
    device.device_id = briefDeviceId(dmGetText(key_device_id));
    return device;
}

DiscoveryMessage ownMessage(DiscoverySays says) {
    static uint32_t messages = 0;
    return {.says = says,
            .to = std::string(discovery_everybody),
            .id = newIdentifier(),
            .relates_to = {},
            .sequence = DiscoverySequence{key_ws_discovery_instance.get(), messages++},
            .endpoint = ownEndpoint(),
            .metadata_version = key_ws_discovery_version.get(),
            .details = {}};
}

// Here it matters little what is looked for: this device was asked, and no other.
std::string answerToWebProbe(std::string_view text) {
    const auto question = readDiscoveryQuestion(text);
    if (!question || !isProbeForUs(*question) || !key_ws_discovery_enabled.get()) return {};
    DiscoveryMessage answer = ownMessage(DiscoverySays::it_is_me);
    answer.to = discovery_asker;
    answer.relates_to = question->id;
    answer.names_type = false;
    if (wantsDetails(*question)) answer.details = ownDetails();
    return writeDiscoveryMessage(std::move(answer));
}

} // namespace vireo
