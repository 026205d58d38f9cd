#pragma once

// The menu as data. A page is a list of rows; a row is another page, or shows a setting and lets people change it:
//
//     numberRow(text_menu_idle_timeout, key_idle_timeout),
//     choiceRow(text_menu_https, key_https_state, https_choices, {.hidden = httpsIsUnknown}),
//
// Rows read their key in the session at hand and stage what is chosen. What else there is to do stands in the row's own functions.

#include "settings/key.h"

#include <cstdint>
#include <span>
#include <string>

namespace vireo {

class MenuContext;
struct MenuRow;

struct MenuValue {
    uint32_t word = 0; // a number, an address, or the data of a choice
    std::string text;
};

struct MenuChoice {
    uint32_t data;
    int text;                      // its number, or
    const char* literal = nullptr; // what reads the same in every language
};

// What `write` returns for an action that was refused: the panel says so. Of a refused value it shows the stored one again.
inline constexpr int menu_not_done = -2;

struct MenuFunctions {
    void (*read)(MenuContext&, const MenuRow&, MenuValue&) = nullptr;
    int (*write)(MenuContext&, const MenuRow&, const MenuValue&) = nullptr; // negative: the stored value stays
    bool (*hidden)(MenuContext&, const MenuRow&) = nullptr;
};

struct MenuPageFacts;

enum class MenuWidget { page, number, address, choice, text };
enum class TextKind { plain, host_name, ipv6 };

struct MenuRow {
    int label;
    MenuWidget widget;
    Key key = 0;
    uint32_t least = 0, most = 0; // of a number whose setting has no range of its own; the longest text
    std::span<const MenuChoice> choices = {};
    const char* allowed = ""; // the characters of a text; "": all but double quotes
    TextKind kind = TextKind::plain;
    MenuFunctions functions = {};
    const MenuPageFacts* page = nullptr;
    bool (*exists)() = nullptr;                             // when the menu is opened; null: always
    int index = 0;                                          // of the key's instance
    std::span<const MenuChoice> (*choices_now)() = nullptr; // where they are found when the menu is opened
};

struct MenuPageFacts {
    int title;
    std::span<const MenuRow> rows;
    bool (*hidden)(MenuContext&) = nullptr;
};

extern const MenuPageFacts full_menu, reduced_menu;
extern const MenuPageFacts busy_menu, testing_menu; // when nothing can be changed now

// The short ways to write a row
constexpr MenuRow pageRow(const MenuPageFacts& page, bool (*exists)() = nullptr) {
    return {.label = page.title, .widget = MenuWidget::page, .page = &page, .exists = exists};
}
constexpr MenuRow numberRow(int label, Key key, uint32_t least = 0, uint32_t most = 0) {
    return {.label = label, .widget = MenuWidget::number, .key = key, .least = least, .most = most};
}
constexpr MenuRow addressRow(int label, Key key, MenuFunctions functions = {}) {
    return {.label = label, .widget = MenuWidget::address, .key = key, .functions = functions};
}
constexpr MenuRow choiceRow(int label, Key key, std::span<const MenuChoice> choices,
                            MenuFunctions functions = {}) {
    return {
        .label = label, .widget = MenuWidget::choice, .key = key, .choices = choices, .functions = functions};
}
constexpr MenuRow textRow(int label, Key key, uint32_t longest, const char* allowed, TextKind kind,
                          MenuFunctions functions = {}, int index = 0) {
    return {.label = label,
            .widget = MenuWidget::text,
            .key = key,
            .most = longest,
            .allowed = allowed,
            .kind = kind,
            .functions = functions,
            .index = index};
}
constexpr MenuRow onlyIf(bool (*exists)(), MenuRow row) {
    row.exists = exists;
    return row;
}

struct MenuRange {
    uint32_t least, most;
    bool has(uint64_t number) const { return number >= least && number <= most; }
};
MenuRange rangeOf(const MenuRow& row); // of a number

// What rows do that have no functions of their own
void readSetting(MenuContext& context, const MenuRow& row, MenuValue& value);
int stageSetting(MenuContext& context, const MenuRow& row, const MenuValue& value);

} // namespace vireo
