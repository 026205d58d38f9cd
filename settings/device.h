#pragma once

// How the card is built in: the printer behind it, its network port, what it remembers there. settings/card.h has the card itself.

#include "settings/setting.h"

namespace vireo {

// What the printer says of itself, kept up to date by a task (startup/device_summary.h)
inline constexpr Setting<std::string> key_summary_model{0x184B0001}, key_summary_manufacturer{0x184B0002};
enum PrinterLanguage : uint32_t {
    language_pjl = 0x1,
    language_pcl = 0x10,
    language_pcl_xl = 0x40,
    language_postscript = 0x100,
    language_plotter = 0x400
};
inline constexpr Setting<uint32_t> key_summary_languages{0x084B0003}; // bits
inline constexpr Setting<uint32_t> key_printer_capabilities{0x084B0004}, key_printer_web_port{0x084B0005};
inline constexpr Setting<bool> key_is_multifunction{0x08400003};   // it scans and copies too
inline constexpr Setting<uint32_t> key_scan_functions{0x08400000}; // a bit for each that is there
inline constexpr Setting<bool> key_scanner_enabled{0x48400006};    // all of them together

// The network port
enum LinkMode : uint32_t { link_auto, link_10full, link_10half, link_100full, link_100half };
inline constexpr Setting<uint32_t> key_interface_mode{0x084B0009};            // in effect
inline constexpr Setting<LinkMode> key_interface_mode_configured{0x084B000A}; // to set
inline constexpr Setting<uint32_t> key_interface_changed{0x084B0008};
inline constexpr Key key_default_mac_record = 0x104B000E; // the factory's; `key_mac_address_record` counts
inline constexpr Setting<uint32_t> key_snmp_community_source{0x084B000D};

// The card in its printer's memory (startup/printer_memory.h)
struct ClientId {
    uint8_t state, fixed[4], random[4], address[6];
};
static_assert(sizeof(ClientId) == 15);
inline constexpr Setting<ClientId> key_client_id{0x910C000C}; // under which the front panel knows the card
inline constexpr Key key_factory_address = 0x900C000D; // of the card that last started with these settings

inline constexpr Setting<bool> key_fmp_enabled{0x08320008}; // the printer may ask for its panel's network menu

} // namespace vireo
