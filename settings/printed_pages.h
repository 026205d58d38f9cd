#pragma once

// The pages that the card itself prints.

#include "settings/setting.h"

namespace vireo {

// Prints a page. The others follow by themselves: 1 starts the whole set, 24 the security pages, 3 is the protocol page alone.
// Refused while another page prints; a request that comes before the printer is ready is refused, too, but printed later.
enum PageRequest : uint32_t {
    request_nothing = 0,
    request_configuration = 1,
    request_protocols = 2,
    request_protocols_alone = 3,
    request_security = 24,
    request_services = 25,
    request_rules = 27
};
inline constexpr Setting<PageRequest> key_page_request{0x48410000};
inline constexpr Setting<uint32_t> key_page_port{0x08410001}; // the printer's, 0 to 4

// In which language: 1 PCL, 2 plain text, 3 PostScript, 4 QV-GL/2, 5 LIDIL
inline constexpr Setting<uint32_t> key_page_language{0x08410002};        // as it will be; to read only
inline constexpr Setting<uint32_t> key_page_language_chosen{0x88410003}; // 0: what the printer says it speaks
enum AllowedLanguage : uint32_t { allow_pcl = 1, allow_text = 2, allow_postscript = 4, allow_plotter = 8 };
inline constexpr Setting<uint32_t> key_page_languages_allowed{0x88410004}; // bits, for that choice

enum PclForm : uint32_t { pcl_text = 1, pcl_five_languages = 2, pcl_raster = 3 };
inline constexpr Setting<PclForm> key_pcl_form{0x08410005};

} // namespace vireo
