#pragma once

// What EAP-TLS and PEAP have in common (RFC 5216): TLS messages in fragments, and a server that must be the right one.

#include "security/dot1x/methods.h"

namespace vireo {

class TlsMethod : public EapMethod {
public:
    TlsMethod(MethodHost& host, uint8_t type) : host_(host), type_(type) {}
    Answer answer(const EapPacket& request) final;
    bool isComplete() const override { return is_complete_; }
    SessionKeys keys() const override;

protected:
    virtual void handshakeDone() = 0;
    virtual void received() {} // behind the handshake

    MethodHost& host_;
    Credentials credentials_;
    std::unique_ptr<TlsConnection> tls_;
    Octets<128> key_{}; // what both ends know after the handshake
    bool is_complete_ = false;

private:
    bool begin();
    Answer proceed(uint8_t flags, std::string_view data);
    void advance();
    std::string nextFragment();
    int judge(const ServerCertificate& certificate);
    bool isExpected(std::string_view certificate);
    void describe(const ServerCertificate& certificate, int fault); // in the log
    void watch(TlsMoment moment, const char* text);

    const uint8_t type_;
    std::function<int(std::string_view)> dates_;
    bool is_secure_ = false;
    int last_identifier_ = -1; // none
    Answer last_answer_;
    std::string incoming_; // a message that is not yet whole
    std::string outgoing_;
    bool outgoing_began_ = false;
};

} // namespace vireo
