#pragma once

// Who set each value of the IPv4 configuration, in a few bits: the reduced print server's way to keep automatic methods from what a
// person has configured. The full one has the attribute library for that (datastore/attributes.h), and does not link this.

#include "datastore/tm.h"

namespace vireo {

// What sessions ask. Without these functions everybody may set everything.
struct ValueOrigins {
    int (*okToSet)(TmSession, const tmSessionObject_t*) = nullptr; // 0; 1: without effect; else why refused
    void (*noteSetter)(TmSession, Key) = nullptr;
    bool (*isAutomatic)(TmSession, Key) = nullptr; // no person has set it
    void (*forget)(TmSession, Key) = nullptr;
};
extern ValueOrigins value_origins;

int startValueOrigins(); // start-up only, once the settings exist: 0, or -1

} // namespace vireo
