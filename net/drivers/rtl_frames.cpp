// Frames through the RTL8139C+. All work on the rings is done between two waits, so nobody sees a half-changed one; received
// frames are handed on only after their place in the ring is free again.

#include "net/drivers/mux.h"
#include "net/drivers/receive_checksum.h"
#include "net/drivers/rtl_control.h"
#include "net/stack/network_lock.h"
#include "net/stack/network_task.h"
#include "platform/bytes.h"
#include "platform/errors.h"
#include "platform/io.h"

#include <cstring>

namespace vireo {

using namespace rtl8139;

int g_in_the_isr = 0;

namespace {

constexpr uint32_t buffer_size = 1536;
constexpr uint32_t free_for_chip = owned_by_chip | last_part | 0x40000 | buffer_size;
constexpr uint32_t ready_to_send = owned_by_chip | first_part | last_part;
constexpr int check_sequence_size = 4;
static_assert((verdict_shift == 13) && tcp_failed >> verdict_shift == tcp_sum_failed &&
              udp_failed >> verdict_shift == udp_sum_failed && ip_failed >> verdict_shift == ip_sum_failed);

void rtlHandleRecvInt(void* device);
void rtlHandleTxInt(RtlDriver& driver);

void queueJob(RtlDriver& driver, std::atomic<bool>& is_pending, void (*routine)(void*)) {
    if (!is_pending.exchange(true) && netJobAdd(routine, &driver) != 0) is_pending = false;
}

void countOverflow(RtlDriver& driver) {
    constexpr uint32_t counter_bits = 0xFFFFFF;
    ++driver.statistics.fifo_overflows;
    driver.statistics.missed += driver.chip.read(missed_frames) & counter_bits;
    driver.chip.write(missed_frames, 0);
}

// A chip that was stopped meanwhile stays silent: nobody would answer it.
void allowInterrupts(const RtlDriver& driver) {
    driver.chip.write(interrupt_mask, driver.is_started ? rtl_interrupts : 0);
}

} // namespace

// -------------------------------------------------------------------------------------------------- interrupts

void rtlInt(intptr_t device) {
    auto& driver = *reinterpret_cast<RtlDriver*>(device);
    constexpr int most_passes = 5;
    g_in_the_isr = 1;
    driver.chip.write(interrupt_mask, 0);
    for (int pass = 0; pass < most_passes; ++pass) {
        const uint16_t status = driver.chip.read(interrupt_status);
        driver.chip.write(interrupt_status, status);
        if (!(status & rtl_interrupts)) break;

        if (status & system_error) {
            clearPciError(rtl_places[driver.unit].bus);
            driver.task.queue(PortTask::restart);
        }
        if (status & link_changed) driver.task.queue(PortTask::check_link);
        if (status & receive_overflow) countOverflow(driver);
        if (status & transmit_error) ++driver.statistics.out_errors, ++driver.mib.out_errors;
        if (status & (transmit_error | transmitted)) rtlHandleTxInt(driver);
        if (status & (receive_overflow | receive_error | received))
            queueJob(driver, driver.receive_pending, rtlHandleRecvInt);
    }
    allowInterrupts(driver);
    g_in_the_isr = 0;
}

// ----------------------------------------------------------------------------------------------------- receiving

static void arm(RtlDriver& driver, int index, Cluster* cluster) {
    driver.receive_ring.give(index, cluster, RtlDriver::data_offset, free_for_chip);
}

bool rtlArmRing(RtlDriver& driver) {
    for (int index = 0; index < driver.receive_ring.size(); ++index) {
        Cluster* cluster = driver.pool->get();
        if (!cluster) return false;
        arm(driver, index, cluster);
    }
    return true;
}

namespace {

// Whether the frame is good and may pass. Counts why not.
bool isWanted(RtlDriver& driver, uint32_t status, const uint8_t* frame) {
    PortStatistics& counted = driver.statistics;
    const auto refuse = [&](uint32_t& reason) {
        countReceiveError(driver, reason);
        return false;
    };
    if (status & (watchdog_error | overflow_error)) ++counted.in_errors, ++driver.mib.in_errors;
    if (status & no_room_error) ++counted.in_discards, ++driver.mib.in_discards;

    constexpr int longest = largest_frame + 4; // with a VLAN tag
    const int length = static_cast<int>(status & received_length) - check_sequence_size;
    if (length < 0 || length > longest) return refuse(counted.length_errors);
    if (driver.mac_state == mac_guarded && loadBig16(frame + 2 * mac_length) != ether_type_eapol) return false;
    if (status & check_sequence_error) return refuse(counted.crc_errors);
    if (status & alignment_error) return refuse(counted.alignment_errors);
    if (status & unknown_errors) {
        ++driver.mib.in_unknown;
        return false;
    }
    return true;
}

void deliver(RtlDriver& driver, Cluster* cluster, uint32_t status) {
    const int length = static_cast<int>(status & received_length) - check_sequence_size;
    Packet* packet = packetOfCluster(cluster, RtlDriver::data_offset, length);
    if (!packet) {
        ++driver.statistics.no_buffer;
        return ClusterPool::free(cluster);
    }
    constexpr uint32_t verdict = 0x1F;
    storeLittle16(cluster->memory, status >> verdict_shift & verdict);
    countReceived(driver, packet->data, length);
    endReceive(&driver, packet);
}

// The chip leaves a descriptor out now and then. It shows when one behind it is done already.
bool isLeftOut(const RtlDriver& driver) {
    constexpr int look_ahead = 4;
    const RtlRing& ring = driver.receive_ring;
    for (int steps = 1; steps <= look_ahead; ++steps)
        if (!(ring.descriptors[ring.after(driver.receive_index, steps)].status & owned_by_chip)) return true;
    return false;
}

void rtlHandleRecvInt(void* device) {
    auto& driver = *static_cast<RtlDriver*>(device);
    RtlRing& ring = driver.receive_ring;
    driver.receive_pending = false;
    NetworkLock lock; // once for all that came together
    while (driver.is_started) {
        const int index = driver.receive_index;
        const uint32_t status = ring.descriptors[index].status;
        if (status & owned_by_chip && !isLeftOut(driver)) break;

        Cluster* replacement = driver.pool->get();
        if (!replacement) return; // the frame stays where it is until the next interrupt
        Cluster* cluster = ring.clusters[static_cast<size_t>(index)];
        arm(driver, index, replacement);
        driver.receive_index = ring.after(index);

        if (status & owned_by_chip) {
            ClusterPool::free(cluster);
        } else if (!(status & last_part)) {
            ClusterPool::free(cluster);
            printf("ERROR: Realtek chip is in scatter/gather mode. This should NEVER happen!\n"
                   "Please contact the ZTI team. Restarting Realtek");
            return driver.task.queue(PortTask::restart);
        } else if (isWanted(driver, status, cluster->memory + RtlDriver::data_offset)) {
            deliver(driver, cluster, status);
        } else {
            ClusterPool::free(cluster);
        }
    }
    allowInterrupts(driver); // the chip looks for free descriptors again
}

} // namespace

// -------------------------------------------------------------------------------------------------------- sending

namespace {

// Copies the packet into a cluster, padded to what the wire needs. Null when there is none.
Cluster* gather(RtlDriver& driver, const Packet* packet, int& length) {
    constexpr int shortest = 60;
    Cluster* cluster = driver.pool->get();
    if (!cluster) return nullptr;
    packetCopyOut(packet, 0, cluster->memory, length);
    if (length < shortest) {
        std::memset(cluster->memory + length, 0, static_cast<size_t>(shortest - length));
        length = shortest;
    }
    return cluster;
}

void countOutcome(RtlDriver& driver, uint32_t status, const uint8_t* frame) {
    if (status & sent_with_error) return;
    PortStatistics& counted = driver.statistics;
    countAddressed(driver, frame);
    const uint32_t collisions = status >> collisions_shift & collisions_mask;
    if (status & sent_deferred) {
        ++counted.deferred;
    } else if (collisions) {
        ++(collisions == 1 ? counted.single_collisions : counted.multiple_collisions);
        counted.collisions += collisions;
    }
}

void reclaimSent(RtlDriver& driver) {
    RtlRing& ring = driver.transmit_ring;
    while (driver.transmit_tail != driver.transmit_head) {
        const uint32_t status = ring.descriptors[driver.transmit_tail].status;
        if (status & owned_by_chip) break;
        Cluster*& cluster = ring.clusters[static_cast<size_t>(driver.transmit_tail)];
        countOutcome(driver, status, cluster->memory);
        ClusterPool::free(cluster);
        cluster = nullptr;
        driver.transmit_tail = ring.after(driver.transmit_tail);
    }
}

bool isFull(const RtlDriver& driver) {
    const RtlRing& ring = driver.transmit_ring;
    return ring.after(driver.transmit_head) == driver.transmit_tail;
}

// The rest of `rtlSend`, with the transmit semaphore taken and interrupts masked.
int sendNow(RtlDriver& driver, Packet* packet) {
    if (driver.is_started && isFull(driver)) reclaimSent(driver);
    if (!driver.is_started || isFull(driver)) {
        driver.transmit_blocked = true;
        ++driver.statistics.out_errors, ++driver.mib.out_errors;
        return end_busy;
    }
    int length = packetLength(packet);
    Cluster* cluster = gather(driver, packet, length);
    m_freem(packet);
    if (!cluster) {
        ++driver.statistics.out_errors, ++driver.mib.out_errors;
        return -1;
    }
    if (std::memcmp(cluster->memory + mac_length, driver.station_address, mac_length) != 0) {
        ClusterPool::free(cluster);
        return -1;
    }
    countSent(driver, length);
    const int head = driver.transmit_head;
    driver.transmit_head = driver.transmit_ring.after(head);
    driver.transmit_ring.give(head, cluster, 0, ready_to_send | static_cast<uint32_t>(length));
    driver.chip.write(transmit_poll, poll_normal_ring);
    return 0;
}

} // namespace

int rtlSend(EndObject* device, Packet* packet) {
    auto& driver = static_cast<RtlDriver&>(*device);
    const int length = packetLength(packet);
    if (length < ethernet_header || length > largest_frame) {
        m_freem(packet);
        return error_no_buffers;
    }
    if (!mayLeave(driver, packet)) {
        m_freem(packet);
        return 0;
    }
    SemaphoreLock lock(driver.transmit_semaphore);
    driver.chip.write(interrupt_mask, 0);
    const int result = sendNow(driver, packet);
    allowInterrupts(driver);
    return result;
}

namespace {

void tellSenders(void* device) {
    auto& driver = *static_cast<RtlDriver*>(device);
    driver.transmit_pending = false;
    if (!driver.is_started || !driver.transmit_blocked) return;
    driver.transmit_blocked = false;
    muxTxRestart(&driver);
}

// Short enough for the interrupt handler: a job for each frame would have the network task run for each.
void rtlHandleTxInt(RtlDriver& driver) {
    reclaimSent(driver);
    if (driver.transmit_blocked) queueJob(driver, driver.transmit_pending, tellSenders);
}

} // namespace

} // namespace vireo
