#pragma once

// Switching whole protocol stacks on and off. The user sets bits in one persistent key; a task turns each changed bit into
// the stack's state key, waits until all modules that were told have acknowledged it, or long enough, and finishes the
// switch. A change that comes meanwhile is applied after.

#include "settings/llc.h"
#include "settings/system.h"

namespace vireo {

inline constexpr Key cKeyVrProtoStateExt = key_enabled_stacks;
enum ProtocolSwitch : uint32_t {
    switch_ipx = 0x02,
    switch_llc = 0x04,
    switch_ipv4 = 0x08,
    switch_appletalk = 0x10,
    switch_ipv6 = 0x20
};
constexpr uint32_t getDefaultTransportSettings() {
    return 0xAA00003E;
} // everything on

// For each stack: what its users follow, what the stack itself follows, and where both acknowledge.
inline constexpr Key cKeyVrNOVState = 0x08090001, cKeyVrNOVStateProto = 0x08090009,
                     cKeyVrNOVStateAck = 0x08090005;
inline constexpr Key cKeyVrDLCState = key_llc_state, cKeyVrDLCStateProto = key_llc_protocol,
                     cKeyVrDLCStateAck = key_llc_acknowledgement;
inline constexpr Key cKeyVrTCPState = key_tcp_ip_state, cKeyVrTCPStateProto = 0x0809000B,
                     cKeyVrTCPStateAck = 0x08090007;
inline constexpr Key cKeyVrATKState = 0x08090004, cKeyVrATKStateProto = 0x0809000C,
                     cKeyVrATKStateAck = 0x08090008;
inline constexpr Key cKeyVrIPv6State = key_ipv6_state, cKeyVrIPv6StateProto = 0x08090037,
                     cKeyVrIPv6StateAck = 0x08090036;
inline constexpr Key cKeyVrTcpMSL = 0x8809001C; // seconds, 5 to 120

void createVrPersistObjects(); // start-up only, in this order
void createVrNetCfgObjects();
void configStart();

} // namespace vireo
