#pragma once

// The settings and the run-time state of the IPv4 configuration. Addresses are words in network order.

#include "datastore/system_keys.h"
#include "net/port_keys.h"
#include "printerlink/keys.h"

#include <cstdint>

namespace vireo {

// ---------------------------------------------------------------------------------- the address and its source

inline constexpr Key key_ip_address = 0xA0011001;
inline constexpr Key key_subnet_mask = 0xA0011002;
inline constexpr Key key_default_gateway = 0xA0011003;
inline constexpr Key key_config_server = 0xA0011004;  // the server that configured the device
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
inline constexpr Key key_method = 0x88011026; // what is configured
inline constexpr Key key_method_in_effect =
    0x08011043; // where the present address came from; method_none without one

inline constexpr Key key_bootp_enabled = 0x8801101C;
inline constexpr Key key_dhcp_enabled = 0x8801101D;
inline constexpr Key key_rarp_enabled = 0x8801101E;
inline constexpr Key key_arp_ping_enabled = 0x88011028;
inline constexpr Key key_address_obtained = 0x88011037; // by the chosen server method: no fall-back from now on
inline constexpr Key key_first_configuration = 0x08011030; // 1 from start until the first address

enum DefaultIpChoice : uint32_t { default_ip_auto = 1, default_ip_static = 2 };
inline constexpr Key key_default_ip = 0x88012018;
inline constexpr Key key_default_ip_dhcp = 0x88012019;    // go on asking DHCP while on a fall-back address
inline constexpr Key key_default_ip_sensing = 0x8801201B; // choose the fall-back by the traffic that is heard
inline constexpr Key key_last_link_local = 0xA001201A;

// ------------------------------------------------------------------------------------------------------- state

inline constexpr Key loamKeyTcpConfigTCPIPState = 0x08011024; // 1 while services may use IPv4
inline constexpr Key key_ipv4_protocol = 0x0809000B;          // switches the stack's IPv4 on and off

// Services that want to be told of a stop and start of IPv4 write (id | 1) to the first, and an id to the
// second when they have stopped or started. Ids are multiples of 0x100.
inline constexpr Key key_app_registration = 0x48011042;
inline constexpr Key key_app_acknowledgement = 0x48011041;

inline constexpr Key key_tcp_manager_command = 0x10011040; // from the system manager
inline constexpr Key key_reconfigure = 0x0801102A;         // staged in a session: configure anew
inline constexpr Key key_cold_reset = 0x0801101F;          // staged in a session: forget the IP configuration
inline constexpr Key key_address_staged = 0x0801400E;
inline constexpr Key key_reconfiguration_pending = 0x08014010;

// ------------------------------------------------------------------------------------------- names and servers

inline constexpr Key key_host_name = 0x98011007;
inline constexpr Key key_domain_name = 0x98011008;
inline constexpr Key key_primary_dns = 0xA0011018, key_secondary_dns = 0xA0011039;
inline constexpr Key key_dns_search_list = 0x28012027, key_stored_search_list = 0xA8012028;
inline constexpr Key key_dns_suffixes = 0x08012030;
inline constexpr Key key_dns_cache_ttl = 0x08012023;
inline constexpr Key key_tftp_server = 0xA0011010;
inline constexpr Key key_tftp_file = 0x9801100F;
inline constexpr Key key_parameter_file = 0x1801103B;
inline constexpr Key key_smtp_server = 0x98011035;
inline constexpr Key key_admin_password = 0x98011020;
inline constexpr Key key_syslog_server = 0xA0011005;
inline constexpr Key key_primary_wins = 0xA0011016, key_secondary_wins = 0xA0011017;

// -------------------------------------------------------------------------------------------------------- DHCP

enum DhcpState : uint32_t { dhcp_running = 0, dhcp_configured = 1, dhcp_stopped = 2 };
inline constexpr Key key_dhcp_state = 0x484D0025;
enum DhcpCommand : uint32_t { dhcp_release = 1, dhcp_renew = 2 };
inline constexpr Key key_dhcp_command = 0x0801103E;
inline constexpr Key key_dhcp_lease_time = 0x88011014, key_dhcp_renew_time = 0x88011019,
                     key_dhcp_rebind_time = 0x8801101A; // seconds
inline constexpr Key key_dhcp_arbitration = 0x88012021; // seconds to collect offers
inline constexpr Key key_dhcp_lease_option = 0x8801102C;
inline constexpr Key key_duid = 0x90011045; // a length byte and the client identifier
inline constexpr Key key_send_user_class = 0x88012104;
inline constexpr Key key_user_class_ready = 0x88012105;
inline constexpr Key key_user_class = 0x98012106; // with its length in front
inline constexpr Key key_fqdn_setting = 0x08012031;
inline constexpr Key key_fqdn_switch = 0x88012101;
inline constexpr Key key_stateless_dhcp = 0x88012029;
inline constexpr Key key_ddns_update = 0x88012040;
inline constexpr Key key_bad_option_code = 0x8801102E, key_bad_option_length = 0x8801102F;

// --------------------------------------------------------------------------------------------------- the stack

inline constexpr Key key_tcp_mss = 0x8801100D;
inline constexpr Key key_multiple_tcp_connections = 0x88011036;
inline constexpr Key key_tcp_window = 0x0801201C;
inline constexpr Key key_ttl_slp = 0x8801102D; // -1 turns IPv4 multicast off
inline constexpr Key key_ipv4_multicast = 0x8801103E;
inline constexpr Key key_gateway_disabled = 0x88011022;
inline constexpr Key key_icmp_timestamps = 0x88012026;

// ------------------------------------------------------------------------------------------- printing over TCP

inline constexpr Key key_idle_timeout = 0x8801102B;
inline constexpr Key key_user_timeout = 0x88011033;
inline constexpr Key key_buffer_packing = 0x88011011, key_write_mode = 0x88011012;
inline constexpr Key key_interlock = 0x88011013;
inline constexpr Key key_tftp_in_progress = 0x08012013;
inline constexpr Key key_print_busy = 0x08012014;
inline constexpr Key key_precedence_table = 0x88011046; // five masks of sources, the highest precedence first
inline constexpr Key key_parameter_version = 0x88011027;

// ------------------------------------------------------------------- the port and the printer, owned elsewhere

inline constexpr Key key_partition_type = 0x0809000F;
inline constexpr uint32_t reduced_image = 2; // it has no methods that ask servers
enum PortType : uint32_t { port_ethernet = 3, port_token_ring = 4, port_wlan = 12 };
inline constexpr Key key_mac_address_record = 0x104B000C; // {u32 length, 6 bytes, 2 spare}
inline constexpr Key key_mac_state = 0x084B0006;          // mac_up: the link is up and the port is open
inline constexpr uint32_t mac_up = 3, mac_down = 1;
inline constexpr Key key_mac_toggled = 0x084B0007;

// ----------------------------------------------------- codes in the IPv4 status list (datastore/status_list.h)

enum IpStatus : uint32_t {
    status_duplicate_address = 0x40,
    status_no_method = 0x41,
    status_bad_address = 0x42,
    status_bad_mask = 0x43,
    status_bad_gateway = 0x44,
    status_many_refusals = 0x55, // of one DHCP server, in a row
    status_dhcp_degraded = 0x56,
    status_dhcp_refused = 0x57, // a message made no sense, or an offer did not suit
    status_lease_too_short = 0x58,
    status_auto_ip_asking = 0x59,    // on a link-local address, and still asking DHCP
    status_default_ip_asking = 0x5A, // the same on the static default address
    status_auto_ip_running = 0x5B,
    status_no_dhcp_server = 0x5C,
    status_server_name_unused = 0x5D,
    status_dhcp_released = 0x5E,
    status_offered_address_in_use = 0x5F,
    status_last_ip = 0x68,
    status_first_progress = 0xF2,
    status_dhcp_running = 0xF4,
    status_last_progress = 0xF5
};

} // namespace vireo
