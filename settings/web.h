#pragma once

// The device's web server, and what its pages say about people and other servers.

#include "settings/setting.h"

#include <cstdint>
#include <string>

namespace vireo {

inline constexpr Setting<bool> key_web_enabled{0x88300006};           // the device's own pages
inline constexpr Setting<bool> key_web_checks_access{0x8830000B};     // only hosts of the access list may ask
inline constexpr Setting<bool> key_web_started{0x0830000E};           // 1 once the web server answers
inline constexpr Setting<uint32_t> key_http_idle_timeout{0x88300022}; // seconds; 0: none of its own
inline constexpr Setting<uint32_t> key_page_refresh{0x88300001}; // seconds until a state page reloads; 0: never

enum HttpsState : uint32_t { https_off = 0, https_required = 1, https_allowed = 2 };
inline constexpr Setting<HttpsState> key_https_state{0x8830000D};
inline constexpr Setting<bool> key_https_capable{0x0830000A};

// Who looks after the device. The links are shown on the support page.
inline constexpr Setting<std::string> key_admin_name{0x98300002};
inline constexpr Setting<std::string> key_admin_phone{0x98300003};
inline constexpr Setting<std::string> key_product_support_link{0x98300004};
inline constexpr Setting<std::string> key_technical_support_link{0x98300005};

// The proxy server through which the printer reaches web sites.
inline constexpr Setting<uint32_t> key_proxy_port{0x88300011};
inline constexpr Setting<std::string> key_proxy_server{0x98300012};
inline constexpr Setting<std::string> key_proxy_user{0x98300013};
inline constexpr Setting<std::string> key_proxy_password{0x98300014};
inline constexpr Setting<std::string> key_proxy_exceptions{0x98300015}; // names with *, separated by ;
inline constexpr Setting<uint32_t> key_proxy_control{0x08300016};       // takes every value and keeps none
inline constexpr Setting<bool> key_printer_takes_proxy{0x08300017};     // the printer says so after its start

// The printer's own server behind the card: pages, and TCP 7627.
inline constexpr Setting<bool> key_second_port_enabled{0x88300023};
inline constexpr Setting<bool> key_certificate_sync{0x48300019}; // the printer gets the card's trusted CA

// Reports about the use of the device: what the user chose, and whether he was asked.
enum UsageReports : uint32_t { reports_off = 0, reports_on = 1, reports_not_chosen = 2 };
inline constexpr Setting<UsageReports> key_usage_reports{0x8830000F};
inline constexpr Setting<uint32_t> key_usage_reports_chosen{0x88300010};
inline constexpr Key key_usage_reports_id = 0x90300018; // 16 bytes

inline constexpr Setting<uint32_t> key_spi_enabled{0x8830000C}; // read by the SNMP agent

} // namespace vireo
