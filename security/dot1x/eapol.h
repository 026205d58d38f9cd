#pragma once

// The frames of 802.1X: EAP packets (RFC 3748) in Ethernet frames.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vireo {

inline constexpr uint16_t eapol_type = 0x888E;
inline constexpr int largest_eapol_frame = 1500;

enum EapolKind : uint8_t { eapol_eap, eapol_start, eapol_logoff, eapol_key };
enum EapCode : uint8_t { eap_request = 1, eap_response, eap_success, eap_failure };
enum EapType : uint8_t {
    eap_identity = 1,
    eap_notification = 2,
    eap_nak = 3,
    eap_md5 = 4,
    eap_gtc = 6,
    eap_tls = 13,
    eap_leap = 17,
    eap_peap = 25,
    eap_mschapv2 = 26,
    eap_extensions = 33
};

struct EapPacket {
    uint8_t code = 0, identifier = 0;
    uint8_t type = 0; // of requests and responses
    std::string_view data;
};

struct EapolFrame {
    uint8_t version = 0, kind = 0;
    std::string_view body;
};

// Nothing when a length does not fit what came. Short frames arrive padded.
std::optional<EapolFrame> parseEapol(std::string_view frame);
std::optional<EapPacket> parseEap(std::string_view body);

std::string eapolFrame(EapolKind kind, std::string_view body = {});
std::string eapPacket(EapCode code, uint8_t identifier, uint8_t type, std::string_view data); // a whole frame

} // namespace vireo
