#pragma once

// A message of version 3 as it came in. For the engine's own files.

#include "kits/snmp/request.h"
#include "kits/snmp/version3.h"

namespace snmp {

struct SecureMessage {
    int32_t id = 0, largest_answer = 0;
    uint8_t level = no_auth;
    bool reportable = false;
    // The security parameters.
    Bytes engine_id, user, digest, privacy_parameters;
    int32_t boots = 0, time = 0;
    // Encrypted or not, the scoped PDU; and the three parts of the message that the digest is made of.
    Bytes scoped;
    Bytes before_digest, after_digest;
    Reader pdu{Bytes()}; // once the message is open

    static bool parse(Engine& engine, Bytes datagram, SecureMessage* message); // counts what is wrong
};

constexpr uint32_t time_window = 150; // seconds that a message may be late

} // namespace snmp
