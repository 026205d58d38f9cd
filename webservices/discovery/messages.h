#pragma once

// The messages of WS-Discovery, as texts.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vireo {

inline constexpr std::string_view discovery_everybody = "urn:schemas-xmlsoap-org:ws:2005:04:discovery",
                                  discovery_asker =
                                      "http://schemas.xmlsoap.org/ws/2004/08/addressing/role/anonymous";

enum class DiscoveryAsks { who_is_there, for_details }; // a Probe, a Resolve

struct DiscoveryQuestion {
    DiscoveryAsks asks;
    std::string action, to, id;
    std::string types;    // of a Probe, as in "wsdp:Device qvd:qvDevice"
    std::string endpoint; // that a Resolve is for
};

// Nothing for all that is no question.
std::optional<DiscoveryQuestion> readDiscoveryQuestion(std::string_view text);

struct DeviceDetails {
    std::string hardware_address, ipv4_address, host_name, device_id;
    std::vector<std::string> ipv6_addresses;
};

enum class DiscoverySays { hello, bye, it_is_me, my_details };

struct DiscoverySequence {
    uint32_t instance, number;
};

struct DiscoveryMessage {
    DiscoverySays says;
    std::string to; // "": left out
    std::string id;
    std::string relates_to; // the question's id; "": there was none
    std::optional<DiscoverySequence> sequence;
    std::string endpoint;
    uint32_t metadata_version;
    bool names_type = true;
    std::optional<DeviceDetails> details;
};

// "" when it cannot be written. IPv6 addresses that do not fit into one packet are left out.
std::string writeDiscoveryMessage(DiscoveryMessage message);

} // namespace vireo
