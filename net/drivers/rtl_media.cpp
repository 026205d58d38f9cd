// The PHY inside the RTL8139C+: media settings, and what the link turned out to be.

#include "datastore/dm.h"
#include "net/drivers/rtl_control.h"
#include "platform/io.h"

namespace vireo {

using namespace rtl8139;

// With automatic settings the other two are not read: the negotiation decides.
uint32_t rtlGetJumpers() {
    if (dmGetUint32D(key_port_auto_negotiation, 1)) return jumper_negotiate | jumper_full_duplex;
    return (dmGetUint32D(key_port_duplex, 0) ? jumper_full_duplex : 0) |
           (dmGetUint32D(key_port_speed, 0) ? jumper_100_megabit : 0);
}

void rtlMediaConfig(RtlDriver& driver) {
    driver.media.mau_type = mau_none;
    driver.media.jack_type = jack_rj45;
    driver.media.configuration = port_link_down;
    driver.jumpers = rtlGetJumpers();
    rtlMediaSet(driver);
}

void rtlMediaSet(RtlDriver& driver) {
    constexpr int before_reset_ends = 10, after_reset = 100, longest_negotiation = 1000; // ticks
    const RtlChip& chip = driver.chip;
    const bool negotiates = driver.jumpers & jumper_negotiate;
    driver.media.negotiation = negotiates ? negotiation_on : negotiation_off;
    if (negotiates) {
        chip.resetPhy(before_reset_ends, after_reset);
        chip.negotiate();
        chip.awaitLink(longest_negotiation);
    } else {
        uint32_t control = chip.read(phy_control) &
                           ~uint32_t{phy_negotiate | phy_renegotiate | phy_100_megabit | phy_full_duplex};
        if (driver.jumpers & jumper_100_megabit) control |= phy_100_megabit;
        if (driver.jumpers & jumper_full_duplex) control |= phy_full_duplex;
        chip.write(phy_control, static_cast<uint16_t>(control));
    }
}

void RtlDriver::applyJumpers() {
    SemaphoreLock lock(task.turn());
    rtlMediaSet(*this);
    rtlLinkDetect(*this, stateOfNewLink());
}

void RtlDriver::checkLink() {
    SemaphoreLock lock(task.turn());
    if (is_started) rtlLinkDetect(*this, stateOfNewLink());
}

void RtlDriver::authorise(bool is_open) {
    SemaphoreLock lock(task.turn());
    if (is_started) rtlLinkDetect(*this, is_open ? mac_open : mac_guarded);
}

void rtlLinkDetect(RtlDriver& driver, MacState when_up) {
    const RtlChip& chip = driver.chip;
    if (!chip.isLinked()) return publishLinkDown(driver);
    const bool is_slow = chip.read(media_status) & media_10_megabit;
    const bool is_full = chip.read(phy_control) & phy_full_duplex;
    const MauType type =
        is_slow ? (is_full ? mau_10_full : mau_10_half) : (is_full ? mau_100_full : mau_100_half);
    publishLinkUp(driver, type, when_up);
}

void RtlDriver::loopBack() {
    SemaphoreLock lock(task.turn());
    printf("rtlIoctl: Enable LOOBACK\n");
    chip.write(transmit_config, transmit_setup | transmit_loopback);
    chip.linkForLoopback();
}

} // namespace vireo
