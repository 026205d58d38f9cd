#pragma once

// What the printer's panel asks the card: its menu, element by element, and its configuration page, line by line. Each request
// comes in a packet that takes the answer back.

#include "board/printer/packet.h"
#include "frontpanel/flex_session.h"
#include "frontpanel/standard_menu.h"

#include <cstdint>
#include <memory>

namespace vireo {

struct PanelPacket {
    backplane::iioPktHdrType header;
    char data[backplane::largest_gp_data];
};
static_assert(sizeof(PanelPacket) == 288);

class PrinterRequests {
public:
    PrinterRequests(const MenuPageFacts& menu, const StandardMenuFacts& small_menu)
        : menu_(menu), small_menu_(small_menu) {}

    void answerMenu(PanelPacket& packet);
    void answerConfigurationPage(PanelPacket& packet);

    bool hasSession() const { return flex_ || small_; }
    void closeSessions(); // what was not saved is forgotten

private:
    void answerFlex(PanelPacket& packet, std::string_view request);
    void answerSmall(PanelPacket& packet, std::string_view request);

    const MenuPageFacts& menu_;
    const StandardMenuFacts& small_menu_;
    std::unique_ptr<FlexMenuSession> flex_;
    std::unique_ptr<StandardMenu> small_;
    bool small_is_lost_ = false; // with its changes, and the panel does not know yet
    uint32_t first_line_ = 1, last_page_ = 0, shown_page_ = 0; // of the configuration page
};

} // namespace vireo
