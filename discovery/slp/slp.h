#pragma once

// Management tools ask all print servers at once who and where they are; the card answers, and also says so by itself. The
// protocol is version 1 of SLP (RFC 2165), of which one question is known.

#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace vireo {

int vireo_slpinit(); // settings and ports
int vireo_slpactv(); // the task

inline constexpr int longest_slp_message = 1458;

struct SlpRequest {
    uint16_t xid;           // comes back with the reply
    std::string responders; // whose replies the asker has: addresses separated by commas
};
std::optional<SlpRequest> readSlpRequest(std::span<const uint8_t> message); // nothing: no question for us

// Whether the list has this address, or is no list of addresses.
bool isAnsweredBy(const std::string& responders, uint32_t address);

struct SlpFacts {
    std::string product, factory_address, address_in_use; // hardware addresses: 12 digits
    int ports = 1;
    uint32_t ip_address = 0;
    std::string host, device_id; // "0" stands for none
};
std::string slpReply(uint16_t xid, const SlpFacts& facts); // "" when it would be too long

} // namespace vireo
