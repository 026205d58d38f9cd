#pragma once

// Version 3 of SNMP: the one account that people set up, and the tables behind it.

#include "settings/setting.h"

namespace vireo {

// Writing name and both pass phrases, in any order, installs the account.
inline constexpr Setting<std::string> key_snmp_user{0x980A002A};
inline constexpr Key key_snmp_auth_phrase = 0x280A0045, key_snmp_priv_phrase = 0x280A0046;
inline constexpr Key key_snmp_auth_key = 0xA80A002B, key_snmp_priv_key = 0xA80A002C; // made for this device
inline constexpr Setting<bool> key_snmp_keys_from_phrases{0x880A0044};
enum SnmpAuthentication : uint32_t { snmp_md5 = 2, snmp_sha = 3 };
inline constexpr Setting<SnmpAuthentication> key_snmp_auth_algorithm{0x880A0042};
enum SnmpPrivacy : uint32_t { snmp_des = 2, snmp_aes = 3 };
inline constexpr Setting<SnmpPrivacy> key_snmp_priv_algorithm{0x880A0043};
inline constexpr Setting<uint32_t> key_snmp_account_state{0x880A0029}; // 4 with an account, 0 without
inline constexpr Setting<bool> key_snmp_restore_defaults{0x080A0032};  // written 1: no users; reads 0 at once
inline constexpr Setting<uint32_t> key_snmp_engine_boots{0x880A001B};

inline constexpr Key key_snmp_views = 0x900A001C, key_snmp_access_rows = 0x900A001D,
                     key_snmp_groups = 0x900A001E, key_snmp_users = 0x900A0024, key_snmp_targets = 0x900A001F,
                     key_snmp_target_parameters = 0x900A0020, key_snmp_notify = 0x900A0021,
                     key_snmp_filters = 0x900A0022, key_snmp_filter_profiles = 0x900A0023;

} // namespace vireo
