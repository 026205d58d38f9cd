#pragma once

// The configuration page, line by line: what the printer prints, and what the panel, the browser and management stations show.
//
//     for (int n = 1; const auto line = configPageGetLine(PageKind::all, n); ++n)
//         show(line->text); // "IP Address:                   192.168.0.10          Node Name:         ..."
//
// Any task may read any line at any time: it is made anew from the settings as they stand. Texts are whole UTF-8 characters
// without control characters. Names and certificates in them come from outside: a browser's front end escapes them.

#include "settings/setting.h"
#include "texts/language.h"

#include <optional>
#include <string>

namespace vireo {

// The pages, by the numbers that printers and panels use.
enum class PageKind : int {
    all = 0,           // configuration and protocols in one: for screens
    configuration = 1, // the device, its addresses
    protocols = 2,     // NetWare, AppleTalk and their kin
    services = 4,      // which services are open to the network, and how
    security = 5,      // certificates, 802.1X and its log
    rules = 9          // the firewall's rules in force
};

struct PageLine {
    std::string text;
    bool is_heading = false;     // of the whole page
    bool starts_section = false; // a good place to break the page
};

inline constexpr int one_column = -1;

// Line 0 is the page's heading, the others count from 1. Two columns stand `gap` blanks apart, or with `one_column` one below
// the other. Nothing behind the last line, and for a page that this product lacks.
std::optional<PageLine> configPageGetLine(PageKind kind, int line, int gap = 10,
                                          int language = language_printer);

std::string configPageTcpConfigBy(int language); // who gave the IPv4 address: "DHCP/TFTP"

// How many lines PageKind::all has in one column: the rows of the management stations' table.
inline constexpr Setting<uint32_t> cKeyConfigPageIndex{0x08320001};

} // namespace vireo
