/*
 * Holds the ways to answer a login request, and newMethod, which picks one by its EAP type. EapTls
 * and Peap add to TlsMethod only what follows the handshake: the first is then complete, the
 * second opens a tunnel and passes decrypted packets through it. EapMd5 and Leap work from the
 * password alone. A method keeps its state between calls, so one object has to see the whole
 * exchange.
 */
#include "security/dot1x/methods.h"

#include "datastore/crypto.h"
#include "security/dot1x/peap.h"
#include "security/dot1x/tls_method.h"

namespace vireo {

namespace {

class EapTls final : public TlsMethod {
public:
    explicit EapTls(MethodHost& host) : TlsMethod(host, eap_tls) {}

private:
    void handshakeDone() override { is_complete_ = true; }
};

class Peap final : public TlsMethod {
public:
    explicit Peap(MethodHost& host) : TlsMethod(host, eap_peap) {}

    // The failure may come before the handshake is done, when there is no tunnel yet.
    void failed() override {
        if (tunnel_) tunnel_->failed();
    }

private:
    void handshakeDone() override { tunnel_.emplace(host_, credentials_, key_); }
    void received() override;

    std::optional<PeapTunnel> tunnel_;
};

// Collects all that TLS has decrypted, hands it to the tunnel as one packet and writes the reply
// back encrypted. tunnel_ must exist by then, so handshakeDone has to come first.
void Peap::received() {
    char buffer[2048];
    std::string packet;
    size_t length;
    while (tls_->read(buffer, sizeof buffer, &length) == TlsStep::done)
        packet.append(buffer, length);
    if (packet.empty()) return;
    if (const auto reply = tunnel_->answer(packet)) tls_->write(*reply);
    is_complete_ = tunnel_->isComplete();
}

// -------------------------------------------------------------------------------- for those who know the password only

// RFC 3748, 5.4
class EapMd5 final : public EapMethod {
public:
    explicit EapMd5(MethodHost& host) : host_(host) {}
    Answer answer(const EapPacket& request) override {
        const size_t length = request.data.empty() ? 0 : static_cast<uint8_t>(request.data[0]);
        // The first byte is the challenge's length, and that many must follow: a length of 16
        // needs at least 17 bytes. A name behind the challenge is ignored.
        if (length == 0 || request.data.size() <= length) return {};
        const Credentials credentials = host_.credentials();
        // The order identifier, password, challenge is fixed by CHAP; the server computes the same
        // sum.
        const auto sum = md5(static_cast<char>(request.identifier) + credentials.password +
                             std::string(request.data.substr(1, length)));
        // The server sends no proof that could be awaited, so answering completes the method. It
        // yields no keys either, and readKeyFrame returns nothing for empty ones.
        is_complete_ = true;
        return {static_cast<char>(sum.size()) + std::string(textOf(sum)) + credentials.user};
    }
    bool isComplete() const override { return is_complete_; }
    SessionKeys keys() const override { return {}; }

private:
    MethodHost& host_;
    bool is_complete_ = false;
};

// Both sides ask each other; the card asks once the server has said Success. The data: version, a zero byte, length, a challenge
// or what is made of it, a name.
class Leap final : public EapMethod {
public:
    explicit Leap(MethodHost& host) : host_(host) {}
    Answer answer(const EapPacket& request) override;
    std::optional<std::string> hear(const EapPacket& packet) override;
    bool isComplete() const override { return !key_.empty(); }
    SessionKeys keys() const override { return {key_, key_}; }

private:
    static constexpr size_t header = 3, challenge_size = 8, response_size = 24;

    MethodHost& host_;
    Octets<16> hash_{};
    std::string challenge_, response_; // the server's, and ours to it
    std::string own_challenge_, key_;
};

EapMethod::Answer Leap::answer(const EapPacket& request) {
    const std::string_view data = request.data;
    if (data.size() < header + challenge_size || data[2] != challenge_size) return {};
    host_.log(LogMessage::leap_client_begins);
    const Credentials credentials = host_.credentials();
    hash_ = ntPasswordHash(credentials.password);
    challenge_ = data.substr(header, challenge_size);
    response_ = textOf(challengeResponse(challenge_, hash_));
    // A new request starts over: without own_challenge_ no response of the server counts, and the
    // empty key_ makes isComplete() false again.
    own_challenge_.clear();
    key_.clear();
    return {std::string(data.substr(0, 2)) + static_cast<char>(response_size) + response_ + credentials.user};
}

std::optional<std::string> Leap::hear(const EapPacket& packet) {
    // Success counts only after an answer of ours. It does not complete the login but starts the
    // card's own question; a second Success before the proof draws a new challenge, and the
    // earlier one no longer counts.
    if (packet.code == eap_success && !response_.empty() && !isComplete()) {
        host_.log(LogMessage::leap_client_good);
        host_.log(LogMessage::leap_server_begins);
        own_challenge_.resize(challenge_size);
        randomBytes(own_challenge_.data(), challenge_size);
        return std::string{1, 0, static_cast<char>(challenge_size)} + own_challenge_ + host_.credentials().user;
    }
    if (packet.code != eap_response || packet.type != eap_leap || own_challenge_.empty()) return {};
    // The card answered with the password's hash; the server answers with the hash of that hash,
    // so it need not know the password.
    const Octets<16> server_hash = hashOfHash(hash_);
    const Octets<response_size> expected = challengeResponse(own_challenge_, server_hash);
    if (packet.data.size() < header + response_size ||
        packet.data.substr(header, response_size) != textOf(expected))
        return {};
    host_.log(LogMessage::leap_server_good);
    // Both sides must join the same five pieces in this order to get the same key. Setting key_ is
    // also what makes isComplete() true, so it may happen only after the comparison above.
    key_ = textOf(md5(std::string(textOf(server_hash)) + own_challenge_ + std::string(textOf(expected)) +
                      challenge_ + response_));
    return {};
}

} // namespace

std::unique_ptr<EapMethod> newMethod(uint8_t type, MethodHost& host) {
    switch (type) {
    case eap_tls:
        return std::make_unique<EapTls>(host);
    case eap_peap:
        return std::make_unique<Peap>(host);
    case eap_md5:
        return std::make_unique<EapMd5>(host);
    case eap_leap:
        return std::make_unique<Leap>(host);
    default:
        return nullptr;
    }
}

} // namespace vireo
