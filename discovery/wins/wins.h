#pragma once

// Windows hosts find the device by its host name: it registers the name with a WINS server, and answers who asks for it. The
// messages are those of the NetBIOS name service (RFC 1002).

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace vireo {

int vireo_winsinit(); // settings and ports
int vireo_winsactv(); // the task

// -------------------------------------------------------------------------------------------------------------- names

// The first 15 characters in upper case, with spaces up to 15 and a zero byte behind; "" has no name.
std::string convertName(std::string_view host);
std::string encodedName(std::string_view name); // as it travels: 34 bytes

// ------------------------------------------------------------------------------------------------------------- messages

enum WinsOperation : uint16_t { // flags without those that say who speaks to whom
    wins_status_request = 0x0000,
    wins_query = 0x0100,
    wins_registration = 0x2900,
    wins_refresh = 0x4000,
    wins_registration_answer = 0x2D80,
    wins_wait = 0x3C00
};

struct WinsMessage {
    uint16_t xid;
    bool is_response, is_broadcast;
    uint16_t operation;
    uint8_t result;       // 0 is a good answer
    std::string name;     // encoded
    uint32_t ttl = 0;     // of answers: seconds
    uint32_t address = 0; // of good answers to registrations
};
std::optional<WinsMessage> readWinsMessage(std::span<const uint8_t> bytes); // nothing when it is cut short

struct WinsSelf {
    std::string name; // as `convertName` makes it
    uint32_t address = 0;
    uint8_t mac[6] = {};
    bool has_server = false;
};
std::string winsRequest(uint16_t xid, WinsOperation operation, const WinsSelf& self);
std::string winsFound(uint16_t xid, const WinsSelf& self, uint32_t ttl);
std::string winsNotFound(uint16_t xid, const std::string& encoded_name);
std::string winsStatus(uint16_t xid, const std::string& encoded_name, const WinsSelf& self);

} // namespace vireo
