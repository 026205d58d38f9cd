#pragma once

// One application that talks to a server through the TLS proxy. It has a task of its own, so that it may wait for names and
// handshakes without keeping others.

#include "net/sockets/socket_address.h"
#include "security/tls.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace vireo {

// What all applications share: one that sets the time or the trusted CAs does so for the others, too.
struct ProxyTrust {
    static constexpr size_t most_certificates = 8;
    bool counts = false; // of the two ways to name a CA the last one was this
    std::vector<std::string> certificates;
    int64_t now = 0; // seconds since 1970; 0: unknown
};

class ProxyConnection {
public:
    ProxyConnection(int application, ProxyTrust& trust) : application_(application), trust_(trust) {}
    ~ProxyConnection();
    ProxyConnection(const ProxyConnection&) = delete;

    void run();  // until the application or the server has gone
    void stop(); // by another task: it ends soon

    bool speaksTls() const { return tls_ != nullptr; }
    bool isOverIpv6() const { return server_ >= 0 && address_.ss_family == family_ipv6; }

    // The next bytes from the application, as long as they are records. The answer, and whether it was the last one.
    struct Reply {
        std::string bytes;
        bool ends = false;
    };
    Reply take(std::string_view chunk);

private:
    enum class State { alone, connected, secure, failed };
    enum class Check { server, server_and_keep, nothing }; // what a start of TLS looks at

    Reply handle(uint8_t type, std::string value);
    uint8_t describe(uint8_t type, const std::string& value);
    uint8_t trustAlone(const std::string& value);
    uint8_t trustWithOthers(const std::string& value);
    uint8_t readIdentity(uint8_t type);
    uint8_t connectToServer();
    bool connectTo(sockaddr_storage address);
    Reply secure(Check check);
    uint8_t startTls(Check check);
    uint8_t clientIdentity(TlsIdentity* identity) const;
    int judge(const ServerCertificate& certificate) const;
    bool shakeHands();
    bool flush();
    std::string certificateReply(uint8_t status);

    bool fromApplication();
    bool fromServer();
    bool decrypt();

    const int application_;
    ProxyTrust& trust_;
    int server_ = -1;
    State state_ = State::alone;

    std::string name_, expected_, ca_;
    int port_ = 0;
    std::optional<sockaddr_storage> given_address_;
    sockaddr_storage address_;
    std::optional<std::string> pkcs12_, password_;
    std::optional<TlsIdentity> identity_;
    bool sends_certificate_ = false;

    std::string pending_;        // a record that is not yet whole
    std::string to_application_; // waits until he reads
    std::string to_server_;      // in plain text
    std::unique_ptr<TlsConnection> tls_;
    std::string server_certificate_;
};

} // namespace vireo
