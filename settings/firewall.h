#pragma once

// The firewall's policy. Its tables are records of policy/records.h.

#include "settings/setting.h"

namespace vireo {

inline constexpr Setting<bool> key_policy_state{0x884F0001}; // 1: in force
inline constexpr Setting<bool> key_fail_safe{0x884F0026};    // 1: HTTPS is open to all, whatever the rules say
inline constexpr Setting<bool> key_policy_modified{0x084F000A}; // a session whose changes take effect sets it
inline constexpr Setting<bool> key_policy_failed{0x084F0023};   // 1: the last policy could not be applied
inline constexpr Setting<uint32_t> key_policy_restarts{0x084F0021}; // how often the policy was switched on
inline constexpr Setting<uint32_t> key_policy_log_code{0x084F0024}; // what the device changed by itself: 0 to 3
inline constexpr Setting<uint32_t> key_offered_categories{0x084F0025}; // of service templates, read-only
inline constexpr Key key_policy_command = 0x104F0022;                  // from the system manager

inline constexpr Key key_registered_services = 0x104F0006; // PmService, 242 rows
inline constexpr Key key_ipsec_services = 0x904F0005;      // PmService, 64: what templates may use
inline constexpr Key key_service_templates = 0x904F0007;   // PmServicePolicy, 10
inline constexpr Key key_address_templates = 0x904F0008;   // PmIdPolicy, 8
inline constexpr Key key_policy_rules = 0x904F0009;        // PmRule, 12
inline constexpr Key key_high_services = 0x104F0028, key_high_service_templates = 0x104F0029; // 64, 10
inline constexpr Key key_high_address_templates = 0x104F002A, key_high_rules = 0x104F002B;    // 13, 13
inline constexpr Key key_pass_through = 0x904F0027; // for each PassThrough: 1 lets its multicasts pass

} // namespace vireo
