#include "tests/support/network/ethernet_card.h"

#include "board/ethernet/umac.h"
#include "datastore/dm.h"
#include "net/drivers/umac_driver.h"
#include "net/stack/stack_start.h"
#include "settings/system.h"
#include "tests/support/network/real_port.h"
#include "tests/support/network/wire_port.h"

namespace vireo {

ethernet::TestWire& startEthernetCard() {
    static ethernet::TestWire* wire = [] {
        auto* controller = new ethernet::Umac(5);
        auto* made = new ethernet::TestWire(controller->jack);
        kernel::plugPciDevice(*controller);
        startNetwork();
        dmSetStruct(key_mac_address, test_station, mac_length);
        g_endLoad = 1;
        startPort(1, sysUmacEndLoad, {.address = test_address, .mask = test_mask});
        return made;
    }();
    return *wire;
}

} // namespace vireo
