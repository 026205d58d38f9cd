#include "security/dot1x/methods.h"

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

    void failed() override {
        if (tunnel_) tunnel_->failed();
    }

private:
    void handshakeDone() override {
        PeapTunnel::Key key{};
        tls_->exportKey("client EAP encryption", key.data(), key.size());
        tunnel_.emplace(host_, credentials_, key);
    }
    void received() override;

    std::optional<PeapTunnel> tunnel_;
};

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
