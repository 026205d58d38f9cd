#include "security/dot1x/methods.h"

#include "datastore/crypto.h"
#include "platform/bytes.h"
#include "security/dot1x/tls_method.h"

#include <algorithm>

namespace vireo {

namespace {

// ---------------------------------------------------------------------------------------------------------- EAP-TLS

class EapTls final : public TlsMethod {
public:
    explicit EapTls(MethodHost& host) : TlsMethod(host, eap_tls) {}

private:
    void handshakeDone() override { is_complete_ = true; }
};

// -------------------------------------------------------------------------------------------------------------- PEAP

// Version 0: in the tunnel the server asks for the name and, by MS-CHAPv2, for the password. Its packets have no EAP header, but
// for those of the extensions, which say how it ended.
class Peap final : public TlsMethod {
public:
    explicit Peap(MethodHost& host) : TlsMethod(host, eap_peap) {}

    void failed() override {
        if (has_answered_) host_.log(LogMessage::bad_password);
    }

private:
    void handshakeDone() override {
        if (!tls_->exportKey("client EAP encryption", tunnel_key_.data(), tunnel_key_.size())) tunnel_key_ = {};
    }
    void received() override;
    std::optional<std::string> answerInner(std::string_view packet);
    std::string answerMsChap(std::string_view packet);
    std::string answerResult(std::string_view packet);
    bool isBound(std::string_view packet);

    Octets<128> tunnel_key_{};
    MsChapLogin login_{};
    bool has_answered_ = false;      // to the challenge; the server's verdict is still to come
    bool server_knows_word_ = false; // it has proved that it knows the password
};

void Peap::received() {
    char buffer[2048];
    std::string packet;
    size_t length;
    while (tls_->read(buffer, sizeof buffer, &length) == TlsStep::done)
        packet.append(buffer, length);
    if (packet.empty()) return;
    if (const auto reply = answerInner(packet)) tls_->write(*reply);
}

std::optional<std::string> Peap::answerInner(std::string_view packet) {
    constexpr size_t header = 4;
    const auto at = [&](size_t place) {
        return place < packet.size() ? static_cast<uint8_t>(packet[place]) : 0;
    };
    if (packet.size() == header && (at(0) == eap_success || at(0) == eap_failure)) return {};
    const bool has_header =
        at(0) == eap_request && packet.size() > header && loadBig16(packet.data() + 2) == packet.size();
    const uint8_t type = has_header ? at(header) : at(0);
    if (type == eap_identity) return std::string(1, eap_identity) + credentials_.user;
    if (type == eap_extensions && has_header) return answerResult(packet);
    if (type == eap_mschapv2) return answerMsChap(has_header ? packet.substr(header) : packet);
    return std::string{eap_nak, eap_mschapv2};
}

// type, operation, identifier, length (2), then what belongs to the operation
std::string Peap::answerMsChap(std::string_view packet) {
    constexpr char challenge = 1, response = 2, success = 3, failure = 4;
    constexpr size_t header = 5, challenge_size = 16;
    const char operation = packet.size() > 1 ? packet[1] : 0;
    if (operation == challenge && packet.size() >= header + 1 + challenge_size) {
        host_.log(LogMessage::mschap_begins);
        login_.user = credentials_.user.substr(credentials_.user.find('\\') + 1); // without a domain
        login_.password = credentials_.password;
        std::copy_n(packet.begin() + header + 1, challenge_size, login_.server_challenge.begin());
        randomBytes(login_.own_challenge.data(), login_.own_challenge.size());
        has_answered_ = true;
        server_knows_word_ = false;
        constexpr size_t response_size = 49;
        const size_t length = login_.user.size() + header + response_size;
        std::string reply{eap_mschapv2,
                          response,
                          packet[2],
                          static_cast<char>(length >> 8),
                          static_cast<char>(length),
                          static_cast<char>(response_size)};
        reply += textOf(login_.own_challenge);
        reply += std::string(8, 0);
        reply += textOf(ntResponse(login_));
        return reply + '\0' + login_.user;
    }
    const std::string proof = authenticatorResponse(login_);
    if (operation == success && has_answered_ && packet.size() >= header + proof.size() &&
        packet.substr(header, proof.size()) == proof) {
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

// The server says how it ended, and may prove that the tunnel and the password belong to the same one. Both sides must agree.
std::string Peap::answerResult(std::string_view packet) {
    constexpr size_t result_offset = 10, plain_size = 11, bound_size = 71, kind_offset = 18, sum_offset = 51;
    constexpr char success = 1, failure = 2, is_response = 1;
    const bool binds = packet.size() >= bound_size;
    if (packet.size() < plain_size) return {eap_nak, eap_mschapv2};
    const bool says_success = packet[result_offset] == success && packet[result_offset - 1] == 0;
    if (!says_success && has_answered_) host_.log(LogMessage::bad_password);
    is_complete_ = says_success && server_knows_word_ && (!binds || isBound(packet));
    std::string reply(packet.substr(0, binds ? bound_size : plain_size));
    reply[0] = eap_response;
    storeBig16(&reply[2], static_cast<uint16_t>(reply.size()));
    reply[result_offset] = is_complete_ ? success : failure;
    if (!binds) return reply;
    reply[kind_offset] = is_response;
    const auto sum = compoundMac(textOf(tunnel_key_), textOf(msChapKeys(login_)),
                                 std::string_view(reply).substr(plain_size));
    std::copy(sum.begin(), sum.end(), reply.begin() + sum_offset);
    return reply;
}

bool Peap::isBound(std::string_view packet) {
    constexpr size_t binding_offset = 11, binding_size = 60, sum_offset = 51;
    const auto sum = compoundMac(textOf(tunnel_key_), textOf(msChapKeys(login_)),
                                 packet.substr(binding_offset, binding_size));
    return packet.substr(sum_offset, sum.size()) == textOf(sum);
}

// -------------------------------------------------------------------------------- for those who know the password only

// RFC 3748, 5.4
class EapMd5 final : public EapMethod {
public:
    explicit EapMd5(MethodHost& host) : host_(host) {}
    Answer answer(const EapPacket& request) override {
        const size_t length = request.data.empty() ? 0 : static_cast<uint8_t>(request.data[0]);
        if (length == 0 || request.data.size() <= length) return {};
        const Credentials credentials = host_.credentials();
        const auto sum = md5(static_cast<char>(request.identifier) + credentials.password +
                             std::string(request.data.substr(1, length)));
        is_complete_ = true;
        return {static_cast<char>(sum.size()) + std::string(textOf(sum)) + credentials.user};
    }
    bool isComplete() const override { return is_complete_; }

private:
    MethodHost& host_;
    bool is_complete_ = false;
};

} // namespace

std::unique_ptr<EapMethod> newMethod(uint8_t type, MethodHost& host) {
    switch (type) {
    case eap_tls:
        return std::make_unique<EapTls>(host);
    case eap_peap:
        return std::make_unique<Peap>(host);
    case eap_md5:
        return std::make_unique<EapMd5>(host);
    default:
        return nullptr;
    }
}

} // namespace vireo
