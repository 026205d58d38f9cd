#pragma once

// The rules that every change of the IPv4 configuration goes through, whoever makes it.
//
// When a session's values need the interface to be set anew, its commit is handed to the system manager, and
// the IPv4 manager applies them (net/ipconfig/reconfigure.h).

#include "datastore/tm.h"

#include <cstdint>

namespace vireo {

// Results beyond those of datastore/tm.h
inline constexpr uint32_t error_no_session = 0xA0000002, error_unknown_key = 0x80000005,
                          error_index = 0xA0000010, error_length = 0x80000015, error_value = 0x8000000B,
                          error_names_too_long = 0xA0000018, error_read = 0x80000001, error_stack = 0xA000000E,
                          error_file_in_progress = 0x801A006C;

// Who configures: one of the automatic methods, or a person through some front end.
bool autoConfiged(uint32_t configurator);
bool manualConfiged(uint32_t configurator);

int tcpMgrTmSetMethod(TmSession session, tmSessionObject_t* object);
int tcpMgrTmGetMethod(TmSession session, tmSessionObject_t* object);
int tcpTransMgrReg(); // start-up only

// What is staged under key_reconfiguration_pending of a session that was handed over.
enum PendingChange : uint32_t { change_none, change_apply, change_to_automatic };

// Fills in the mask and the gateway that go with a new address.
void tcpMgrIpAddrChangeBusinessRules(uint32_t configurator, uint32_t new_address, uint32_t old_address,
                                     uint32_t* mask, uint32_t* gateway);

// Stages a value for the manager itself: without the rules.
int stageUnchecked(TmSession session, Key key, uint32_t value);

} // namespace vireo
