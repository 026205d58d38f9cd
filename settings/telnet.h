#pragma once

// Configuration by lines of text: telnet, and the parameter file that DHCP names.

#include "settings/setting.h"

namespace vireo {

inline constexpr Setting<bool> key_telnet_enabled{0x88012007};

// Who may change what a parameter file has set
enum FileAttribute : uint32_t { file_and_people, people_only, file_only };
inline constexpr Setting<FileAttribute> key_file_attribute{0x08012016};
inline constexpr Setting<std::string> key_upgrade{0x18012017};   // the card's new firmware: server and file
inline constexpr Key key_peripheral_upgrade = 0x10012024;        // the printer's: a `PeripheralUpgrade`
inline constexpr Setting<bool> key_fetch_bootp_file{0x88012103}; // also when BOOTP names the file

struct PeripheralUpgrade { // texts; one that fills its field has no terminator
    char model[80], version[9], file[65];
};
static_assert(sizeof(PeripheralUpgrade) == 154);

inline constexpr Setting<bool> key_security_reset{0x08011044};

// Keywords of devices that are not built here. Nobody creates these settings.
inline constexpr Setting<uint32_t> key_usb_mode{0x080B0044}, key_scan_idle_timeout{0x88401003};
inline constexpr Setting<bool> key_scan_to_mail{0x88404001}, key_web_scan{0x88405001};

} // namespace vireo
