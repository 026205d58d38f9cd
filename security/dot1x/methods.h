#pragma once

// How the card proves who it is, once the switch has asked for its name.

#include "security/dot1x/eapol.h"
#include "security/dot1x/log.h"
#include "security/dot1x/mschap.h"
#include "security/tls.h"
#include "settings/dot1x.h"

#include <functional>
#include <memory>

namespace vireo {

// What the settings say at the start of an exchange.
struct Credentials {
    std::string user, password;
    std::optional<TlsIdentity> identity;
    std::string trusted_ca;
    Dot1xServer server;
    int largest_frame = largest_eapol_frame;
};

struct MethodHost {
    virtual ~MethodHost() = default;
    virtual Credentials credentials() = 0;
    virtual std::function<int(std::string_view certificate)> dateCheck() = 0; // as `CertificateDates`
    virtual void log(LogMessage message) = 0;
    virtual void log(const std::string& text) = 0;
};

class EapMethod {
public:
    virtual ~EapMethod() = default;

    // The response's data, or nothing when there is nothing to say. `refuses`: the method cannot be used after all.
    struct Answer {
        std::optional<std::string> data;
        bool refuses = false;
    };
    virtual Answer answer(const EapPacket& request) = 0;
    virtual bool isComplete() const = 0; // both sides have proved themselves
    virtual void failed() {}             // the server says that it was not enough

    // The server's Success, and its answer to a question of ours. Returns the data of such a question.
    virtual std::optional<std::string> hear(const EapPacket&) { return {}; }
    virtual SessionKeys keys() const = 0; // once it is complete
};

// Null for a type that is none. A method lives for one exchange.
std::unique_ptr<EapMethod> newMethod(uint8_t type, MethodHost& host);

} // namespace vireo
