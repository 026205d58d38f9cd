#pragma once

// An address when no server gives one: a link-local one that nobody uses (AutoIP), or the static default
// address. Which of them suits this network is heard from the traffic of other stations after the start.

#include <cstdint>

namespace vireo {

inline constexpr int fallback_auto_ip = 1;  // go straight to AutoIP
inline constexpr int fallback_by_sense = 3; // decide by what was heard, or by the setting

void tcpDefaultIPStartSense();
int tcpDefaultIPStart(int mode); // 0, or -1
void tcpDefaultIPStop(bool keeps_auto_ip);
inline constexpr uint32_t static_default_address = 192 | 192u << 24; // 192.0.0.192
void tcpDefaultStaticIPConfigure();

// People read whether the device goes on asking DHCP while it has the address of a fall-back method: of this one, if it is one.
void showWhetherItAsks(uint32_t method);

inline constexpr int auto_ip_after_duplicate = 1, auto_ip_as_fallback = 2;
// 0, or -1 when it runs already or the address is set by hand; also when it cannot start: then it is the static one.
int tcpStartAutoIP(int source);
void tcpAutoIPStop();
void autoIPDupDetected(); // the stack heard another host with our link-local address

} // namespace vireo
