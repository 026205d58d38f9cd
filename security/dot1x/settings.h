#pragma once

// The settings of 802.1X, and what it tells about itself, for its own files.

#include "security/dot1x/methods.h"

namespace vireo {

// As in IEEE8021-PAE-MIB
struct EapolCounters {
    uint32_t received = 0, sent = 0, starts_sent = 0, logoffs_sent = 0, identities_sent = 0, responses_sent = 0,
             identities_asked = 0, requests_received = 0, invalid = 0, bad_lengths = 0;
};

// What others read; the task keeps it true.
struct Dot1xFacts {
    EapolCounters counters;
    uint32_t state = supplicant_disconnected, authorised = 0, in_progress = 0, ready = 0, manager_ready = 0;
    uint32_t last_version = 0, protocol_version = 1, method = 0, port_enabled = 0, logged_on = 0;
    uint32_t failover_timer = 0;
    uint8_t last_source[6] = {};
};
extern Dot1xFacts dot1x_facts;

// Stores a fact, and tells its followers when it is another one.
void publishFact(Key key, uint32_t& fact, uint32_t value);

Credentials readCredentials();

} // namespace vireo
