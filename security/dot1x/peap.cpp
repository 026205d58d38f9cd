#include "security/dot1x/peap.h"

#include "datastore/crypto.h"
#include "platform/bytes.h"

#include <algorithm>
#include <utility>

namespace vireo {

void PeapTunnel::failed() {
    if (std::exchange(has_answered_, false)) host_.log(LogMessage::bad_password);
}

std::optional<std::string> PeapTunnel::answer(std::string_view packet) {
    constexpr size_t header = 4;
    const auto at = [&](size_t place) {
        return place < packet.size() ? static_cast<uint8_t>(packet[place]) : uint8_t{0};
    };
    if (packet.size() == header) {
        host_.log(at(0) == eap_success ? LogMessage::gtc_good : LogMessage::gtc_failed);
        return {};
    }
    const bool has_header =
        at(0) == eap_request && packet.size() > header && loadBig16(packet.data() + 2) == packet.size();
    const uint8_t type = has_header ? at(header) : at(0);
    if (type == eap_identity) return std::string(1, eap_identity) + credentials_.user;
    if (type == eap_extensions && has_header) return answerResult(packet);
    if (type == eap_mschapv2) return answerMsChap(has_header ? packet.substr(header) : packet);
    return std::string{eap_nak, eap_mschapv2};
}

// type, operation, identifier, length (2), then what belongs to the operation
std::string PeapTunnel::answerMsChap(std::string_view packet) {
    constexpr char challenge = 1, success = 3, failure = 4;
    constexpr size_t header = 5, challenge_size = 16;
    const char operation = packet.size() > 1 ? packet[1] : '\0';
    if (operation == challenge && packet.size() >= header + 1 + challenge_size)
        return answerChallenge(packet.substr(header + 1, challenge_size), packet[2]);
    if (operation == success && has_answered_ &&
        packet.substr(std::min(header, packet.size())).starts_with(authenticatorResponse(login_))) {
        host_.log(LogMessage::mschap_good);
        server_knows_word_ = true;
        has_answered_ = false;
        return {eap_mschapv2, success};
    }
    host_.log(LogMessage::bad_password);
    host_.log(LogMessage::mschap_failed);
    has_answered_ = false;
    return {eap_mschapv2, failure};
}

std::string PeapTunnel::answerChallenge(std::string_view challenge, char identifier) {
    constexpr char response = 2, value_size = 49;
    constexpr size_t header = 5;
    host_.log(LogMessage::mschap_begins);
    login_.user = credentials_.user.substr(credentials_.user.find('\\') + 1); // without a domain
    login_.password = credentials_.password;
    std::copy(challenge.begin(), challenge.end(), login_.server_challenge.begin());
    randomBytes(login_.own_challenge.data(), login_.own_challenge.size());
    has_answered_ = true;
    server_knows_word_ = false;
    char length[2];
    storeBig16(length, static_cast<uint16_t>(login_.user.size() + header + value_size));
    std::string reply{eap_mschapv2, response, identifier, length[0], length[1], value_size};
    reply += textOf(login_.own_challenge);
    reply += std::string(8, 0);
    reply += textOf(ntResponse(login_));
    return reply + '\0' + login_.user;
}

// The server says how it ended, and may prove that the tunnel and the password belong to the same one. Both sides must agree.
std::string PeapTunnel::answerResult(std::string_view packet) {
    constexpr size_t result_offset = 10, plain_size = 11, bound_size = 71, kind_offset = 18, sum_offset = 51;
    constexpr char success = 1, failure = 2, is_response = 1;
    if (packet.size() < plain_size) return {eap_nak, eap_mschapv2};
    const bool binds = packet.size() >= bound_size;
    const bool says_success = packet[result_offset] == success && packet[result_offset - 1] == 0;
    if (!says_success) failed();
    is_complete_ = says_success && server_knows_word_ && (!binds || isBound(packet));
    std::string reply(packet.substr(0, binds ? bound_size : plain_size));
    reply[0] = eap_response;
    storeBig16(&reply[2], static_cast<uint16_t>(reply.size()));
    reply[result_offset] = is_complete_ ? success : failure;
    if (!binds) return reply;
    reply[kind_offset] = is_response;
    const auto sum =
        compoundMac(textOf(key_), textOf(msChapKeys(login_)), std::string_view(reply).substr(plain_size));
    std::copy(sum.begin(), sum.end(), reply.begin() + sum_offset);
    return reply;
}

bool PeapTunnel::isBound(std::string_view packet) const {
    constexpr size_t binding_offset = 11, binding_size = 60, sum_offset = 51;
    const auto sum =
        compoundMac(textOf(key_), textOf(msChapKeys(login_)), packet.substr(binding_offset, binding_size));
    return packet.substr(sum_offset, sum.size()) == textOf(sum);
}

} // namespace vireo
