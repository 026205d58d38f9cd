/*
 * Takes 802.1X frames apart and puts them together, both without the Ethernet header. Coming in,
 * parseEapol cuts out the body and parseEap reads it; going out, eapPacket builds the inner packet
 * and has eapolFrame wrap it. What the parsers return are views into the caller's bytes and must
 * not outlive them.
 */
#include "security/dot1x/eapol.h"

#include "platform/bytes.h"

namespace vireo {

static constexpr size_t eapol_header = 4, eap_header = 4;

std::optional<EapolFrame> parseEapol(std::string_view frame) {
    if (frame.size() < eapol_header) return {};
    const size_t length = loadBig16(frame.data() + 2);
    if (frame.size() - eapol_header < length) return {};
    return EapolFrame{static_cast<uint8_t>(frame[0]), static_cast<uint8_t>(frame[1]),
                      frame.substr(eapol_header, length)};
}

std::optional<EapPacket> parseEap(std::string_view body) {
    // The length counts its own header and must match exactly, which works because parseEapol has
    // already cut off any padding.
    if (body.size() < eap_header || loadBig16(body.data() + 2) != body.size()) return {};
    EapPacket packet{.code = static_cast<uint8_t>(body[0]), .identifier = static_cast<uint8_t>(body[1])};
    // Success and Failure have no type, so it stays 0 and data stays empty. Requests and responses
    // need at least the type byte.
    if (packet.code != eap_request && packet.code != eap_response) return packet;
    if (body.size() == eap_header) return {};
    packet.type = static_cast<uint8_t>(body[eap_header]);
    packet.data = body.substr(eap_header + 1);
    return packet;
}

std::string eapolFrame(EapolKind kind, std::string_view body) {
    constexpr char version = 1;
    char header[eapol_header] = {version, static_cast<char>(kind)};
    storeBig16(header + 2, static_cast<uint16_t>(body.size()));
    return std::string(header, sizeof header).append(body);
}

std::string eapPacket(EapCode code, uint8_t identifier, uint8_t type, std::string_view data) {
    char header[eap_header + 1] = {static_cast<char>(code), static_cast<char>(identifier), 0, 0,
                                   static_cast<char>(type)};
    // Ten bytes of data give 15 here and a frame of 19.
    storeBig16(header + 2, static_cast<uint16_t>(sizeof header + data.size()));
    return eapolFrame(eapol_eap, std::string(header, sizeof header).append(data));
}

} // namespace vireo
