#pragma once

// The names of the device and of its servers.

#include "settings/setting.h"

#include <cstdint>

namespace vireo {

inline constexpr Setting<std::string> key_host_name{0x98011007};
inline constexpr Setting<std::string> key_domain_name{0x98011008};
inline constexpr Setting<uint32_t> key_primary_dns{0xA0011018};
inline constexpr Setting<uint32_t> key_secondary_dns{0xA0011039};
inline constexpr Key key_dns_search_list = 0x28012027, key_stored_search_list = 0xA8012028;
inline constexpr Setting<uint32_t> key_dns_suffixes{0x08012030};
inline constexpr Setting<uint32_t> key_dns_cache_ttl{0x08012023};
inline constexpr Setting<uint32_t> key_tftp_server{0xA0011010};
inline constexpr Setting<std::string> key_tftp_file{0x9801100F};
inline constexpr Setting<std::string> key_parameter_file{0x1801103B};
inline constexpr Setting<std::string> key_smtp_server{0x98011035};
inline constexpr Setting<std::string> key_admin_password{0x98011020};
inline constexpr Setting<uint32_t> key_syslog_server{0xA0011005};
inline constexpr Setting<uint32_t> key_primary_wins{0xA0011016}, key_secondary_wins{0xA0011017};
// Who may name the device while DHCP configures it
inline constexpr Setting<uint32_t> key_name_rule{0x8801201E};
inline constexpr Key key_search_list_shown = 0x08012035; // 1 after the entries were made anew

} // namespace vireo
