#pragma once

// TLS for every service: web server, proxy, 802.1X, announcement agent.
//
// A context holds an identity, whom to trust, and what the settings say at the moment when it is made. Who serves for long
// follows `tls_settings` and makes a new one when one of them changes; connections go on with the context of their start.
//
// A connection has no socket. What the peer sent goes in, what there is for the peer comes out, after each step:
//
//     const auto context = TlsContext::server(*deviceIdentity());
//     TlsConnection tls(*context);
//     ...
//     tls.receive(bytes);                                         // from the socket
//     if (tls.handshake() == TlsStep::done)
//         while (tls.read(buffer, sizeof buffer, &length) == TlsStep::done) serve(buffer, length);
//     tls.sent(write(socket, tls.output().data(), tls.output().size())); // also after a failure: the alert tells the peer
//
// No call waits, and none touches the card: a step of a handshake takes two milliseconds at most.

#include "security/secure_storage.h"
#include "settings/certificates.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vireo {

inline constexpr Key tls_settings[] = {key_cipher_strength,    key_tls_versions, key_legacy_renegotiation,
                                       key_device_certificate, key_trusted_ca,   key_ca_is_intermediate};

// ------------------------------------------------------------------------------------------------------- contexts

struct TlsIdentity {
    std::string certificate, private_key; // DER
};
std::optional<TlsIdentity> deviceIdentity(); // nothing while the device has none

class TlsContext {
public:
    // Null when the certificate and the key make no pair, or the settings leave nothing to speak; the log says so.
    // `any_version` is for who serves the printer's own clients: they get what the library has, whatever is set.
    static std::shared_ptr<const TlsContext> server(const TlsIdentity& identity, bool any_version = false);

    // Without identity the client does not say who it is. A server is trusted when its chain ends at one of `trusted` (DER).
    static std::shared_ptr<const TlsContext> client(const std::optional<TlsIdentity>& identity,
                                                    const std::vector<std::string>& trusted);
    ~TlsContext();
    TlsContext(const TlsContext&) = delete;

private:
    friend class TlsConnection;
    explicit TlsContext(void* context) : context_(context) {}
    static std::shared_ptr<const TlsContext> finish(void* context, bool is_good);
    void* context_; // the library's
};

// ------------------------------------------------------------------------------------- what a client thinks of the server

// Why a certificate is not accepted; others are the library's own numbers.
inline constexpr int certificate_accepted = 0;
inline constexpr int certificate_not_yet_valid = 9;
inline constexpr int certificate_expired = 10;
inline constexpr int certificate_refused = 50; // for a reason of the service's own
inline constexpr int certificate_wrong_name = 62;
const char* certificateFaultText(int fault);

// One certificate of the server's chain.
struct ServerCertificate {
    int depth; // 0 is the server's own, the highest the trusted one
    std::string_view der;
    int fault; // the library's verdict on chain and signatures. It knows no time: dates are for the judge
};

// Is asked about each certificate once, from the trusted end down to the server's own, until it refuses one. It returns
// `certificate_accepted` or the fault. It runs in the middle of the handshake, so it must not wait: what it needs, such as the
// printer's clock (`CertificateDates` in security/sec_utils.h), is read before.
using ServerJudge = std::function<int(const ServerCertificate&)>;

int trustAnyServer(const ServerCertificate&); // for clients that were told to check nothing

// For the others: the chain, then the dates (as `CertificateDates` checks them), then whether the server's own certificate says
// that it is the right one.
int trustRightServer(const ServerCertificate& certificate,
                     const std::function<int(std::string_view)>& check_dates,
                     const std::function<bool(std::string_view)>& is_right);

// ---------------------------------------------------------------------------------------------------- connections

enum class TlsStep {
    done,
    more_input, // nothing is wrong; go on when the peer has sent more
    closed,     // the peer has said goodbye
    failed      // `error` says why
};

enum class TlsMoment { // of a client's handshake
    server_hello,
    server_hello_done,
    own_certificate,
    server_finished,
    alert_sent,
    alert_received
};

struct TlsError {
    int library = 0, reason = 0; // numbers of the TLS library
    std::string text;            // in one line
};

class TlsConnection {
public:
    explicit TlsConnection(const TlsContext& server);

    // `server_name` is told to the server, so that one with many names can choose; "" or an address is not.
    TlsConnection(const TlsContext& client, ServerJudge judge, const std::string& server_name = "");
    ~TlsConnection();
    TlsConnection(const TlsConnection&) = delete;

    // Bytes from the peer, and those that wait to be sent to it. `sent` takes what went out; a count below 1 takes nothing.
    void receive(std::string_view bytes);
    std::string_view output() const;
    void sent(int length);

    TlsStep handshake();                                     // again after each `receive`, until it is done
    TlsStep read(void* buffer, size_t size, size_t* length); // `done`: at least one byte
    TlsStep write(std::string_view bytes);                   // all or nothing
    void sayGoodbye();                                       // leaves the last bytes in `output`

    const TlsError& error() const;       // of the last step that failed
    std::string peerCertificate() const; // DER; also after the judge refused it. "" when there was none
    const char* version() const;         // "TLSv1.2"

    // Key material that both sides derive from the handshake (RFC 5705), without a context value.
    bool exportKey(std::string_view label, void* key, size_t length) const;

    // To be told of the steps; `text` describes an alert.
    void watch(std::function<void(TlsMoment moment, const char* text)> watcher);

    struct State;

private:
    std::unique_ptr<State> state_;
};

} // namespace vireo
