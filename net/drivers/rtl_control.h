#pragma once

// The inside of the RTL8139C+ driver (net/drivers/rtl_driver.h): its control record, and the functions that its files share.

#include "net/drivers/port_control.h"
#include "net/drivers/rtl_chip.h"
#include "platform/heap.h"

#include <vector>

namespace vireo {

// A ring of descriptors in the card's memory, each with the cluster that belongs to it.
struct RtlRing {
    HeapPtr<void> memory;
    volatile rtl8139::Descriptor* descriptors = nullptr;
    std::vector<Cluster*> clusters;

    bool create(int power); // false without memory
    int size() const { return static_cast<int>(clusters.size()); }
    int after(int index, int steps = 1) const { return (index + steps) % size(); }
    uint32_t endFlag(int index) const { return index == size() - 1 ? rtl8139::end_of_ring : 0; }
    void give(int index, Cluster* cluster, int offset, uint32_t status); // to the chip
    void scrub();                                                        // frees what is left in it
};

struct RtlDriver final : PortControl {
    static constexpr int data_offset = 2; // so that the IP header is aligned

    RtlChip chip;
    int vector = -1;
    int64_t ninth_field = -1, tenth_field = 0; // of the init string; only kept
    ClusterPool* pool = nullptr;
    RtlRing receive_ring, transmit_ring;
    int receive_index = 0, transmit_head = 0, transmit_tail = 0;
    std::atomic<bool> receive_pending{false}, transmit_pending{false};
    bool is_started = false, transmit_blocked = false;

    ~RtlDriver() override;
    int restart() override;
    void applyJumpers() override;
    void loopBack() override;
    void checkLink() override;
    void authorise(bool is_open) override;
};

inline constexpr uint32_t transmit_setup = 0x03000600; // frame gap of the standard, long bursts
inline constexpr uint16_t rtl_interrupts = 0x80EF;     // all but an overflow alone: that comes with a full FIFO

// --- rtl_driver.cpp
bool rtlInitParse(RtlDriver& driver, const char* init_string);
bool rtlInitMem(RtlDriver& driver);
void rtlAddrFilterSet(RtlDriver& driver);

// --- rtl_frames.cpp
void rtlInt(intptr_t driver); // the interrupt handler
bool rtlArmRing(RtlDriver& driver);
int rtlSend(EndObject* device, Packet* packet);

// --- rtl_media.cpp
void rtlMediaConfig(RtlDriver& driver);
uint32_t rtlGetJumpers();
void rtlMediaSet(RtlDriver& driver);
void rtlLinkDetect(RtlDriver& driver, MacState when_up);

} // namespace vireo
