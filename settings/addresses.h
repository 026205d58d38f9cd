#pragma once

// The IPv4 address, where it comes from, and who is told when it changes. Addresses are words in network order.

#include "settings/network_port.h"
#include "settings/printer.h"
#include "settings/protocols.h"
#include "settings/setting.h"
#include "settings/system.h"

#include <cstdint>

namespace vireo {

inline constexpr Setting<uint32_t> key_ip_address{0xA0011001};
inline constexpr Setting<uint32_t> key_subnet_mask{0xA0011002};
inline constexpr Setting<uint32_t> key_default_gateway{0xA0011003};
inline constexpr Setting<uint32_t> key_config_server{0xA0011004}; // the server that configured the device
inline constexpr Key key_relay_agent = 0x20011029;    // of DHCP; stored, and shown to management stations
inline constexpr Key key_last_config_ip = 0xA04D0014; // the host that last changed the configuration

enum ConfigMethod : uint32_t { // of the next two keys; each is also the source of the sessions that the method opens
    method_invalid = 0,
    method_none = 1, // the automatic methods run in parallel
    method_bootp = 8,
    method_dhcp = 0x10,
    method_default_ip = 0x20,
    method_rarp = 0x40,
    method_auto_ip = 0x80,
    method_manual = 0x8000
};
inline constexpr Setting<ConfigMethod> key_method{0x88011026}; // what is configured
// Where the present address came from; method_none without one
inline constexpr Setting<ConfigMethod> key_method_in_effect{0x08011043};

// Who sets one of these to what it is already wants it for good. All else keeps its owner then.
inline constexpr Key address_choices[] = {key_ip_address, key_subnet_mask, key_default_gateway, key_method};

inline constexpr Setting<bool> key_bootp_enabled{0x8801101C};
inline constexpr Setting<bool> key_dhcp_enabled{0x8801101D};
inline constexpr Setting<bool> key_rarp_enabled{0x8801101E};
inline constexpr Setting<bool> key_arp_ping_enabled{0x88011028};
inline constexpr Setting<bool> key_address_obtained{0x88011037};    // by the chosen method: no more fall-back
inline constexpr Setting<bool> key_first_configuration{0x08011030}; // 1 from start until the first address

enum DefaultIpChoice : uint32_t { default_ip_auto = 1, default_ip_static = 2 };
inline constexpr Setting<DefaultIpChoice> key_default_ip{0x88012018};
inline constexpr Setting<bool> key_default_ip_dhcp{0x88012019};    // go on asking DHCP on a fall-back address
inline constexpr Setting<bool> key_default_ip_sensing{0x8801201B}; // choose the fall-back by traffic heard
inline constexpr Setting<uint32_t> key_last_link_local{0xA001201A};

inline constexpr Setting<bool> loamKeyTcpConfigTCPIPState{0x08011024}; // 1 while services may use IPv4

// Services that want to be told of a stop and start of IPv4 write (id | 1) to the first, and an id to the
// second when they have stopped or started. Ids are multiples of 0x100.
inline constexpr Setting<uint32_t> key_app_registration{0x48011042};
inline constexpr Setting<uint32_t> key_app_acknowledgement{0x48011041};

inline constexpr Key key_tcp_manager_command = 0x10011040;  // from the system manager
inline constexpr Setting<bool> key_reconfigure{0x0801102A}; // staged in a session: configure anew
inline constexpr Setting<bool> key_cold_reset{0x0801101F};  // staged in a session: forget the IP configuration
inline constexpr Setting<bool> key_address_staged{0x0801400E};
inline constexpr Setting<bool> key_reconfiguration_pending{0x08014010};

enum PortType : uint32_t { port_ethernet = 3, port_token_ring = 4, port_wlan = 12 };
inline constexpr Key key_mac_address_record = 0x104B000C; // {u32 length, 6 bytes, 2 spare}

// What the services see of the port (the driver's own state is `key_port_driver_state`). Up: there is a link, and the switch lets
// the card through.
inline constexpr Key key_interface_state = 0x084B0006;
inline constexpr uint32_t interface_down = 1, interface_up = 3;
inline constexpr Key key_interface_toggled = 0x084B0007;

} // namespace vireo
