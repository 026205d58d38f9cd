#pragma once

// One place where the parts of the system that know neither printer link nor drivers find what they need of them: the
// printer's make and languages, the state and mode of the network port, its addresses. A task keeps the keys up to date.

#include "datastore/key.h"

namespace vireo {

inline constexpr Key key_summary_model = 0x184B0001, key_summary_manufacturer = 0x184B0002;
inline constexpr Key key_summary_languages = 0x084B0003;
enum PrinterLanguage : uint32_t {
    language_pjl = 0x1,
    language_pcl = 0x10,
    language_pcl_xl = 0x40,
    language_postscript = 0x100,
    language_plotter = 0x400
};
inline constexpr Key key_printer_capabilities = 0x084B0004, key_printer_web_port = 0x084B0005;
inline constexpr Key key_interface_mode = 0x084B0009, key_interface_mode_configured = 0x084B000A;
inline constexpr Key key_interface_changed = 0x084B0008, key_snmp_community_source = 0x084B000D;
inline constexpr Key key_default_mac_record = 0x104B000E;

int vivodizInit(); // start-up only

} // namespace vireo
