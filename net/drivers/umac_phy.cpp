// The PHY on the UMAC controller's MII bus: finding it, giving it the media settings, and asking what it agreed on.

#include "net/drivers/umac_control.h"
#include "platform/io.h"

namespace vireo {

using namespace phy;

uint32_t g_miiaddr = 0;

namespace {

constexpr int ten_milliseconds = 1, one_second = 100; // ticks

struct KnownPhy {
    Identity identity;
    const char* text;
};
constexpr KnownPhy known_phys[] = {
    {bcm5081, "umacSelftest: Broadcom 5081 PHY\n"},       {bcm5241, "umacSelftest: Broadcom 5241 PHY\n"},
    {bcm5220, "umacSelftest: Broadcom 5220 PHY\n"},       {bcm5220_other, "umacSelftest: Broadcom 5220 PHY\n"},
    {bcm5220_older, "umacSelftest: Broadcom 5220 PHY\n"},
};

// While the bus is busy, the whole card waits: nobody else may start an operation.
void runOnMii(UmacDriver& driver, uint32_t what) {
    constexpr int most_waits = 600, wait = 10;
    driver.write(umac::mii_command, what);
    for (int waits = 0; waits < most_waits && driver.read(umac::mii_command) & umac::mii_busy; ++waits)
        taskDelay(wait);
}

uint16_t readAt(UmacDriver& driver, uint32_t address, int number) {
    TaskLock lock;
    runOnMii(driver, address << umac::mii_phy_shift | umac::mii_start_read | static_cast<uint32_t>(number));
    return static_cast<uint16_t>(driver.read(umac::mii_data));
}

void setBits(UmacDriver& driver, int number, uint16_t bits) {
    phyRegWrite(driver, number, phyRegRead(driver, number) | bits);
}

void findPhy(UmacDriver& driver) {
    constexpr uint32_t addresses = 32;
    constexpr uint16_t nobody = 0xFFFF;
    for (g_miiaddr = 0; g_miiaddr < addresses - 1; ++g_miiaddr)
        if (readAt(driver, g_miiaddr, identifier_low) != nobody) break;
}

void identify(UmacDriver& driver) {
    const uint32_t low = phyRegRead(driver, identifier_low);
    driver.phy = {(uint32_t{phyRegRead(driver, identifier_high)} << 16 | low) >> 10, low >> 4 & 0x3F,
                  low & 0xF};
    driver.phy_part = driver.phy.part;
    for (const auto& [identity, text] : known_phys)
        if (identity.identifier == driver.phy.identifier && identity.part == driver.phy.part) {
            printf("%s", text);
            return;
        }
    printf("umacSelftest: ERROR - no phy matches, phyId(0x%04x)\n", driver.phy.identifier);
}

void setUpGigabitPhy(UmacDriver& driver) {
    phyRegWrite(driver, shadow, shadow_leds);
    phyRegWrite(driver, interrupt_mask, only_link_changes);
    phySetLed(driver, false);
}

void setUpFastPhy(UmacDriver& driver) {
    constexpr uint16_t activity_led = 0x40, hidden_registers = 0x80, interrupts_on = 0x4000, sharp_edges = 0x30,
                       extended_status = 0x01;
    setBits(driver, interrupt_mask, activity_led);
    setBits(driver, test, hidden_registers);
    setBits(driver, interrupt_status, interrupts_on);
    setBits(driver, auxiliary_mode, sharp_edges);
    setBits(driver, shadow, extended_status);
}

// ---------------------------------------------------------------------------------------------------------- media

constexpr uint32_t jumper_gigabit = 0x20; // speed 2, which only a negotiation can reach

void enableAutoNeg(UmacDriver& driver) {
    const bool negotiates = driver.jumpers & jumper_negotiate, wants_gigabit = driver.jumpers & jumper_gigabit;
    constexpr uint16_t both = pause_symmetric | pause_asymmetric;
    constexpr uint16_t pauses[] = {0, pause_symmetric, both, pause_asymmetric,
                                   pause_symmetric}; // by FlowControl
    uint16_t offer = 1;
    if (negotiates) offer |= ability_10_100;
    if (negotiates || wants_gigabit) offer |= pauses[driver.flow_control];
    phyRegWrite(driver, advertise, offer);

    constexpr uint16_t ours = ability_1000_full | manual_master_slave | be_master;
    uint16_t gigabit = phyRegRead(driver, gigabit_control) & static_cast<uint16_t>(~ours);
    if (negotiates || wants_gigabit) gigabit |= ability_1000_full;
    if (driver.master_slave == always_master) gigabit |= manual_master_slave | be_master;
    if (driver.master_slave == always_slave) gigabit |= manual_master_slave;
    phyRegWrite(driver, gigabit_control, gigabit);
    phyRegWrite(driver, control, negotiate | renegotiate);
}

void manualSetting(UmacDriver& driver) {
    constexpr uint32_t settings = loopback | negotiate | speed_1000 | speed_100 | full_duplex;
    uint32_t value = phyRegRead(driver, control) & ~settings;
    if (driver.jumpers & jumper_full_duplex) value |= full_duplex;
    if (driver.jumpers & jumper_100_megabit) value |= speed_100;
    phyRegWrite(driver, control, static_cast<uint16_t>(value));
}

} // namespace

uint16_t phyRegRead(UmacDriver& driver, int number) {
    return readAt(driver, g_miiaddr, number);
}

void phyRegWrite(UmacDriver& driver, int number, uint16_t value) {
    TaskLock lock;
    driver.write(umac::mii_data, value);
    runOnMii(driver, g_miiaddr << umac::mii_phy_shift | umac::mii_start_write | static_cast<uint32_t>(number));
}

void phyConfig(UmacDriver& driver) {
    driver.write(umac::mii_command, umac::mii_isolate);
    taskDelay(one_second);
    umacLinkInterrupts(driver, false);
    driver.write(umac::mii_command, 0);
    taskDelay(one_second);
    driver.media = {};
    driver.link_state = link_is_unknown;

    findPhy(driver);
    identify(driver);
    if (driver.phy.isGigabit())
        setUpGigabitPhy(driver);
    else
        setUpFastPhy(driver);

    const bool negotiates = driver.jumpers & (jumper_negotiate | jumper_gigabit);
    driver.media.negotiation = negotiates ? negotiation_on : negotiation_off;
    if (negotiates)
        enableAutoNeg(driver);
    else
        manualSetting(driver);
    taskDelay(ten_milliseconds);
    umacLinkInterrupts(driver, true);
}

MauType phyGetMauType(UmacDriver& driver) {
    bool is_fast, is_full;
    if (driver.phy.hasShadows()) {
        phyRegWrite(driver, shadow, shadow_media);
        const uint16_t now = phyRegRead(driver, shadow);
        is_full = !(now & media_half_duplex);
        if ((now & media_speed) == media_1000 && is_full) return mau_1000_full;
        is_fast = (now & media_speed) == media_100;
    } else {
        const uint16_t now = phyRegRead(driver, auxiliary_mode);
        is_full = now & mode_full_duplex;
        is_fast = now & mode_speed_100;
    }
    return is_fast ? (is_full ? mau_100_full : mau_100_half) : (is_full ? mau_10_full : mau_10_half);
}

void phySetLed(UmacDriver& driver, bool on) {
    phyRegWrite(driver, shadow, shadow_leds);
    const auto others = static_cast<uint16_t>(phyRegRead(driver, shadow) & shadow_data & ~led_1);
    phyRegWrite(driver, shadow, shadow_write | shadow_leds | others | (on ? led_1_on : led_1_off));
}

void phySetLoopbackMode(UmacDriver& driver) {
    constexpr int most_waits = 100;
    phyRegWrite(driver, control, reset);
    phyRegWrite(driver, control, loopback | full_duplex);
    for (int waits = 0; waits < most_waits && !(phyRegRead(driver, control) & loopback); ++waits)
        taskDelay(ten_milliseconds);
    taskDelay(one_second);
    driver.change(umac::configuration, 0, umac::full_duplex);
    taskDelay(ten_milliseconds);
}

void UmacDriver::applyJumpers() {
    SemaphoreLock lock(task.turn());
    phyConfig(*this);
}

void UmacDriver::loopBack() {
    SemaphoreLock lock(task.turn());
    phySetLoopbackMode(*this);
}

} // namespace vireo
