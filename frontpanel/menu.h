#pragma once

// The menu of one session: its pages as somebody has opened them, with the values that he sees.

#include "frontpanel/context.h"
#include "frontpanel/response.h"
#include "frontpanel/rows.h"
#include "frontpanel/xml.h"

#include <memory>
#include <string_view>
#include <vector>

namespace vireo {

class MenuPage;

class MenuElement {
public:
    MenuElement(const MenuRow& row, uint32_t handle);

    const MenuRow& row() const { return row_; }
    uint32_t handle() const { return handle_; }
    MenuPage* page() const { return page_.get(); } // null: an entry with a value
    void setPage(std::unique_ptr<MenuPage> page);

    void read(MenuContext& context);
    bool isHidden(MenuContext& context) const;

    void describe(MenuContext& context, int language, DDEString* line, MenuResponse* response) const;
    bool set(MenuContext& context, std::string_view request); // "index=2", "value=10.0.0.1" ...; false: refused
    bool describeChoice(std::string_view request, int language, DDEString* line) const;

    enum class Detail { all, brief, heading };
    void report(MenuContext& context, int language, XmlWriter& xml, Detail detail) const;
    bool setXml(MenuContext& context, const std::string& value);

private:
    std::string choiceText(size_t index, int language) const;
    size_t chosen() const; // the first one when the stored value is none of them
    bool isYesNo() const;
    bool accepts(std::string_view text) const;
    bool apply(MenuContext& context, const MenuValue& value);

    const MenuRow& row_;
    std::span<const MenuChoice> choices_;
    uint32_t handle_;
    MenuValue value_;
    bool refused_ = false;
    std::unique_ptr<MenuPage> page_;
};

class MenuPage {
public:
    MenuPage(const MenuPageFacts& facts, uint32_t* last_handle);

    const MenuPageFacts& facts() const { return facts_; }
    std::vector<MenuElement>& elements() { return elements_; }
    const std::vector<MenuElement>& elements() const { return elements_; }
    MenuElement* find(uint32_t handle);      // on this page
    MenuElement* findBelow(uint32_t handle); // or on one that it leads to
    void read(MenuContext& context);         // all values anew
    void reportPage(MenuContext& context, int language, XmlWriter& xml, MenuElement::Detail detail,
                    std::string_view remark = "") const;

    size_t current = 0, focus = 0; // the element that is shown; the one through which a page was opened last

private:
    const MenuPageFacts& facts_;
    std::vector<MenuElement> elements_;
};

} // namespace vireo
