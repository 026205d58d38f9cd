#pragma once

// The transport proxy's settings, and what it tells others of the ports that the printer uses.

#include "settings/setting.h"

#include <cstdint>

namespace vireo {

inline constexpr Setting<uint32_t> key_proxy_test{0x08340000};
inline constexpr Setting<bool> key_proxy_active{0x08340001};     // the printer uses the network
inline constexpr Setting<uint32_t> key_proxy_answer{0x08340002}; // wakes the proxy: an answer is ready
inline constexpr Setting<uint32_t> cKeyXip2PeriphVersion{0x08340003};
inline constexpr Setting<uint32_t> cKeyXip2DeviceVersion{0x08340004};

// Ports of other applications, which the printer may not open. Set by an administrator.
struct PortsOfOthers {
    struct {
        uint16_t port, reserved;
        uint32_t protocols; // 1 TCP, 2 UDP
    } entries[10];
};
inline constexpr Setting<PortsOfOthers> key_ports_of_others{0x90340010};

// With a port's number added: the loopback's port that the printer has in its place (bit 28: of ::1), for the service that has the
// port itself; and ports that the card keeps, when the key exists.
inline constexpr Key key_port_replaced = 0x08340100, key_port_closed = 0x08349000;

} // namespace vireo
