#pragma once

// The rules that every change of the IPv4 configuration goes through, whoever makes it.
//
// When a session's values need the interface to be set anew, its commit is handed to the system manager, which restarts IPv4, and
// the IPv4 manager applies them (net/ipconfig/reconfigure.h). What people save last holds: while IPv4 restarts for one of them, the
// commit of an automatic method is refused.

#include "datastore/tm.h"

#include <cstdint>

namespace vireo {

// A result beyond those of datastore/tm.h
inline constexpr int error_file_in_progress = int(0x801A006C);

// Who configures: one of the automatic methods, or a person through some front end.
bool autoConfiged(uint32_t configurator);
bool manualConfiged(uint32_t configurator);
int tcpMgrIsConfiguratorHigherPrecedence(uint32_t configurator, uint32_t other); // than `other`: 1, or 0

int tcpMgrTmSetMethod(TmSession session, tmSessionObject_t* object);
int tcpMgrTmGetMethod(TmSession session, tmSessionObject_t* object);
int tcpTransMgrReg(); // start-up only

// The committed session for which IPv4 restarts just now, or 0. Until it has ended, the store has the values from before.
TmSession sessionRestartingIpv4();

// The address is to be set by hand, and there is none: nobody could reach the device any more. Such a commit is refused.
bool lacksAddress(TmSession session);

// What is staged under key_reconfiguration_pending of a session that was handed over.
enum PendingChange : uint32_t { change_none, change_apply, change_to_automatic };

// Fills in the mask and the gateway that go with a new address.
void tcpMgrIpAddrChangeBusinessRules(uint32_t configurator, uint32_t new_address, uint32_t old_address,
                                     uint32_t* mask, uint32_t* gateway);

// Stages a value for the manager itself: without the rules.
int stageUnchecked(TmSession session, Key key, uint32_t value);

} // namespace vireo
