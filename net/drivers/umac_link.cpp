// What happens when the link behind the UMAC controller changes: the controller has to be set to the speed that the PHY
// agreed on, and for that its channels stand still for a moment.

#include "net/drivers/mux.h"
#include "net/drivers/umac_control.h"
#include "net/stack/network_task.h"
#include "platform/io.h"

namespace vireo {

using namespace umac;

uint32_t linkStatusVal = 0;

namespace {

constexpr int ten_milliseconds = 1; // ticks

// The last frames get a tenth of a second to leave. Those that a PHY without a link keeps are lost.
void umacDisableChannels(UmacDriver& driver) {
    constexpr int most_waits = 10;
    driver.is_stopped_for_restart = true;
    driver.write(interrupts, 0);
    umacLinkInterrupts(driver, false);
    for (int waits = 0; waits < most_waits; ++waits) {
        umacReclaimSent(driver);
        if (driver.transmit_tail == driver.transmit_head) break;
        taskDelay(ten_milliseconds);
    }
    driver.change(configuration, transmit_on, 0);
    taskDelay(ten_milliseconds);
    driver.transmit_ring.clear();
    driver.transmit_head = driver.transmit_tail = 0;
    // The controller starts at the ring's beginning too.
    driver.write(transmit_ring, heapWord(driver.transmit_ring.memory.get()));
}

void umacEnableChannels(UmacDriver& driver) {
    driver.change(configuration, 0, transmit_on);
    taskDelay(ten_milliseconds);
    umacSetStationAddress(driver);
    umacAddrFilterSet(driver, true);
    driver.change(channels, channel_hold, channel_enable);
    driver.change(configuration, 0, receive_on);
    driver.is_stopped_for_restart = driver.transmit_blocked = false;
    driver.write(interrupts, all_enables);
    umacLinkInterrupts(driver, true);
    netJobAdd([](void* device) { muxTxRestart(static_cast<UmacDriver*>(device)); }, &driver);
}

void configureFor(UmacDriver& driver, MauType type) {
    const bool is_full = type == mau_1000_full || type == mau_100_full || type == mau_10_full;
    driver.change(configuration, media_bits,
                  (type == mau_1000_full ? gigabit : not_gigabit) | (is_full ? full_duplex : 0));
    taskDelay(ten_milliseconds);
}

// Only a gigabit link pauses, and only where both the PHYs and the setting agree to it.
void resolveFlowControl(UmacDriver& driver, MauType type) {
    const uint16_t agreed = type == mau_1000_full ? phyRegRead(driver, phy::auxiliary_status) : 0;
    const FlowControl wanted = driver.flow_control;
    uint32_t directions = 0;
    if (agreed & phy::status_pause_receive &&
        (wanted == pause_both || wanted == pause_receiving || wanted == pause_either))
        directions |= pause_receive;
    if (agreed & phy::status_pause_transmit &&
        (wanted == pause_both || wanted == pause_sending || wanted == pause_either))
        directions |= pause_transmit;
    driver.write(pause_timing, directions ? pause_on : 0);
    driver.write(pause_directions, directions);
}

bool isLinked(UmacDriver& driver) {
    if (!driver.phy.isGigabit()) {
        phyRegRead(driver, phy::auxiliary_mode);
        taskDelay(ten_milliseconds);
        return !(driver.read(link_interrupt) & link_down);
    }
    if (!(linkStatusVal & link_down))
        phyRegRead(driver, phy::interrupt_status); // reading it ends the interrupt
    return phyRegRead(driver, phy::auxiliary_status) & phy::status_link;
}

void goUp(UmacDriver& driver) {
    const MauType type = phyGetMauType(driver);
    umacDisableChannels(driver);
    configureFor(driver, type);
    resolveFlowControl(driver, type);
    umacEnableChannels(driver);
    publishLinkUp(driver, type, stateOfNewLink());
}

} // namespace

void umacLinkInterrupts(UmacDriver& driver, bool on) {
    linkStatusVal = on ? linkStatusVal | link_interrupt_on : linkStatusVal & ~link_interrupt_on;
    driver.write(link_interrupt, on ? link_interrupt_on : 0);
}

void umacLinkDetect(UmacDriver& driver) {
    const LinkState state = isLinked(driver) ? link_is_up : link_is_down;
    if (driver.phy.isGigabit()) {
        if (state == driver.link_state) return;
        phySetLed(driver, state == link_is_up);
        printf(state == link_is_up ? "##### umacLinkDetect: Link is up\n"
                                   : "!!!!! umacLinkDetect: Link is down\n");
    }
    driver.link_state = state;
    if (state == link_is_up)
        goUp(driver);
    else
        publishLinkDown(driver);
}

void UmacDriver::checkLink() {
    SemaphoreLock lock(task.turn());
    if (is_started) umacLinkDetect(*this);
}

void UmacDriver::authorise(bool is_open) {
    SemaphoreLock lock(task.turn());
    if (link_state == link_is_down) return publishLinkDown(*this);
    if (!is_open) return publishMacState(mac_guarded);
    publishMacState(mac_open);
    printf("umacDot1xAuthenticate: FP_STATE_ONLINE\n");
}

} // namespace vireo
