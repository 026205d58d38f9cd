#pragma once

// What is said inside the tunnel of PEAP version 0: the server asks for the name and, by MS-CHAPv2, for the password, and both
// agree on how it ended. Its packets have no EAP header, but for those of the extensions.

#include "security/dot1x/methods.h"

namespace vireo {

class PeapTunnel {
public:
    using Key = Octets<128>; // what both ends of the tunnel know

    PeapTunnel(MethodHost& host, const Credentials& credentials, const Key& key)
        : host_(host), credentials_(credentials), key_(key) {}

    std::optional<std::string> answer(std::string_view packet); // nothing: the end needs no answer
    bool isComplete() const { return is_complete_; }
    void failed(); // the server has said so outside of the tunnel

private:
    std::string answerMsChap(std::string_view packet);
    std::string answerChallenge(std::string_view challenge, char identifier);
    std::string answerResult(std::string_view packet);
    bool isBound(std::string_view packet) const;

    MethodHost& host_;
    const Credentials credentials_;
    const Key key_;
    MsChapLogin login_{};
    bool has_answered_ = false;      // to the challenge; the server's verdict is still to come
    bool server_knows_word_ = false; // it has proved that it knows the password
    bool is_complete_ = false;
};

} // namespace vireo
