#pragma once

// The card's part of the printer's control panel: its menu and its configuration page. Programs in the printer have the same menu
// on the card's own loopback.

#include "frontpanel/printer_requests.h"

namespace vireo {

struct PanelFacts {
    const MenuPageFacts& menu;
    const StandardMenuFacts& small_menu;
};
inline constexpr PanelFacts full_panel{full_menu, full_small_menu},
    reduced_panel{reduced_menu, reduced_small_menu};

int vireo_pruiInit(); // start-up only: the settings

int startPanelTask(const PanelFacts& facts);
template<const PanelFacts& facts>
int menuInit() { // start-up only: the task
    return startPanelTask(facts);
}

} // namespace vireo
