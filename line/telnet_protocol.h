#pragma once

// The protocol under a telnet session: what of the bytes from a client is typing, and what is negotiation. It knows two options,
// ECHO and SUPPRESS-GO-AHEAD, and refuses all others.

#include <cstdint>
#include <string>

namespace vireo {

class TelnetProtocol {
public:
    std::string greeting(); // what a new client is sent: the card echoes

    // The key that comes with this byte, or `no_key`. What must be answered is added to `reply`.
    int decode(uint8_t byte, std::string* reply);

    bool remoteEcho() const { return options_[0].will; }

private:
    enum class State { typing, after_return, command, option, subnegotiation, subnegotiation_end };
    struct Option {
        uint8_t code;
        bool will = false, does = false; // on this side; on the client's
    };

    void negotiate(uint8_t verb, uint8_t code, std::string* reply);

    State state_ = State::typing;
    uint8_t verb_ = 0;
    Option options_[2] = {{1}, {3}};
};

} // namespace vireo
