#pragma once

// Who may watch and set up the device over SNMP, and what it says of itself there.

#include "settings/setting.h"

namespace vireo {

inline constexpr Setting<bool> key_snmp_enabled{0x880A0018};

enum SnmpAccess : uint32_t {
    snmp_all_versions = 1,
    snmp_old_versions_read = 2, // version 3 reads and writes, the others only read
    snmp_version_3_only = 3,
    snmp_old_versions_only = 4,
    snmp_old_versions_only_read = 5
};
constexpr bool hasVersion3(SnmpAccess access) {
    return access <= snmp_version_3_only;
}
constexpr bool oldVersionsWrite(SnmpAccess access) {
    return access == snmp_all_versions || access == snmp_old_versions_only;
}
inline constexpr Setting<SnmpAccess> key_snmp_access{0x880A0025};

// Community names are secrets: they read as "SET" or as nothing.
inline constexpr Setting<std::string> key_set_community{0x980A0000}, key_get_community{0x980A0001};
inline constexpr Setting<uint32_t> key_set_community_source{0x880A0013}, key_get_community_source{0x880A0014};
inline constexpr uint32_t community_never_set = 1, community_set_by_snmp = 2; // of the sources
inline constexpr Setting<bool> key_default_community_enabled{0x880A0031};     // while no names are set
inline constexpr char default_community[] = "kandor";
// For the maker's own programs: the default's rights
inline constexpr Setting<std::string> key_internal_community{0x980A0048};
inline constexpr Setting<bool> key_password_is_set_community{0x880A0041}; // the administrator's, copied
inline constexpr Key key_set_community_text = 0x180A0033;                 // the real name, to read only

inline constexpr Setting<std::string> key_contact{0x980A0002}, key_location{0x980A0003};
inline constexpr Key key_up_time = 0x080A0015; // hundredths of a second; to read only
inline constexpr Key key_device_password = 0xA80A0004;
inline constexpr Setting<std::string> key_print_url{0x180A0009};
inline constexpr Key key_home_page_url = 0x180A0012, key_snmp_versions = 0x180A002E; // to read only
inline constexpr Setting<std::string> key_asset_number_2{0x990A0036}, key_asset_number_3{0x990A0037};

inline constexpr Setting<bool> key_snmp_refused_somebody{0x080A0017}; // set to 1 each time
inline constexpr Key key_new_station_address = 0x100A0028;            // the port takes it over a second later

} // namespace vireo
