#pragma once

// All pages, and how one gets from one to the other. A new page gets a row in page_table.cpp; it needs nothing else to have its
// title, its place in the menu and its tabs. Menu and tabs show only pages that this image has.

#include "kits/http/request.h"

#include <span>
#include <string_view>

namespace vireo {

enum class MenuItem : int { // numbers that the page sources of old use, too
    none = 0,
    tcp_ip = 1,
    network = 2,
    other = 3,
    languages = 5,
    security = 6,
    authorization = 7,
    management = 8,
    dot1x = 9,
    firewall = 11,
    statistics = 12,
    protocols = 13,
    config_page = 14,
    announcement = 15
};

struct TabSet;
extern const TabSet tcp_tabs, network_tabs, management_tabs, other_tabs, wizard_tabs, security_tabs,
    protocol_tabs;

struct PageRow {
    const char* path;
    int title;                      // text
    MenuItem menu = MenuItem::none; // none: a page without menu, for everybody
    const TabSet* tabs = nullptr;   // the row of tabs under its heading
    const char* tab = nullptr;      // which of them is marked; null: the page's own
    int refresh = 0;                // seconds until it loads anew; -1: as the settings say
    bool (*is_offered)() = nullptr; // by menu and tabs; null: always
};

const PageRow* pageRow(std::string_view path); // null: nobody has written one

struct MenuLink {
    MenuItem item;
    int header; // a text before it, or 0
    int label;
    const char* english_title; // read to those who point at it
    const char* pages[4];      // it leads to the first that is there
};
std::span<const MenuLink> menuRows();

struct TabRow {
    int label;
    const char* page;
};
struct TabSet {
    std::span<const TabRow> rows;
};

} // namespace vireo
