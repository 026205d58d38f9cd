#pragma once

// The inside of the UMAC driver (net/drivers/umac_driver.h): its control record, and the functions that its files share.

#include "board/ethernet/umac_registers.h"
#include "net/drivers/port_control.h"
#include "platform/heap.h"

#include <array>

namespace vireo {

inline constexpr int umac_ring_size = 64;

// A ring of descriptors in the card's memory, each with the cluster that belongs to it.
struct UmacRing {
    HeapPtr<void> memory;
    volatile umac::Descriptor* descriptors = nullptr;
    std::array<Cluster*, umac_ring_size> clusters = {};

    bool create(); // false without memory
    static int after(int index) { return (index + 1) % umac_ring_size; }
    void give(int index, Cluster* cluster, int offset, int length); // to the hardware
    void clear();                                                   // frees what is left in it
};

struct UmacPhy {
    uint32_t identifier = 0, part = 0, revision = 0;
    bool isGigabit() const { return identifier == phy::bcm5081.identifier && part == phy::bcm5081.part; }
    bool hasShadows() const { return identifier == phy::bcm5081.identifier; }
};

enum LinkState : uint32_t { link_is_down = 0, link_is_up = 1, link_is_unknown = 7 };
enum FlowControl : uint32_t { pause_never, pause_both, pause_receiving, pause_sending, pause_either };
enum MasterSlave : uint32_t { master_slave_automatic, always_master, always_slave };

struct UmacDriver final : PortControl {
    static constexpr int data_offset = 2; // so that the IP header is aligned
    static constexpr int buffer_size = 0x600;

    uint32_t bridge = 0, asic = 0; // where the two blocks of registers are mapped
    int vector = -1;
    ClusterPool* pool = nullptr;
    UmacRing receive_ring, transmit_ring;
    int receive_index = 0, transmit_head = 0, transmit_tail = 0;
    std::atomic<bool> receive_pending{false}, transmit_pending{false};
    bool is_started = false, transmit_blocked = false;
    bool is_stopped_for_restart = false; // the channels are off for a moment: senders come back later
    uint32_t configuration = 0;
    UmacPhy phy;
    LinkState link_state = link_is_unknown;
    FlowControl flow_control = pause_never; // nothing in the system changes these two
    MasterSlave master_slave = master_slave_automatic;

    uint32_t read(uint32_t offset) const; // registers of the controller
    void write(uint32_t offset, uint32_t value) const;
    void change(uint32_t offset, uint32_t clear, uint32_t set) const {
        write(offset, (read(offset) & ~clear) | set);
    }

    ~UmacDriver() override;
    int restart() override;
    void applyJumpers() override;
    void loopBack() override;
    void checkLink() override;
    void authorise(bool is_open) override;
};

extern uint32_t linkStatusVal; // `link_interrupt` as it was read last, with the bit that says whether it is on
extern uint32_t g_miiaddr;     // the PHY's address on the MII bus

// --- umac_driver.cpp
void umacSetStationAddress(UmacDriver& driver);
void umacAddrFilterSet(UmacDriver& driver, bool clear_first);

// --- umac_frames.cpp
void umacIsr(intptr_t driver); // the interrupt handler
bool umacArmRing(UmacDriver& driver);
int umacSend(EndObject* device, Packet* packet);
void umacReclaimSent(UmacDriver& driver);

// --- umac_link.cpp
void umacLinkInterrupts(UmacDriver& driver, bool on);
void umacLinkDetect(UmacDriver& driver);

// --- umac_phy.cpp
uint16_t phyRegRead(UmacDriver& driver, int number);
void phyRegWrite(UmacDriver& driver, int number, uint16_t value);
void phyConfig(UmacDriver& driver); // takes two seconds; the link comes up some time after
MauType phyGetMauType(UmacDriver& driver);
void phySetLed(UmacDriver& driver, bool on);
void phySetLoopbackMode(UmacDriver& driver);

} // namespace vireo
