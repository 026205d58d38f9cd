// Frames through the UMAC controller. All work on the rings is done between two waits, so nobody sees a half-changed one;
// received frames are handed on only after their place in the ring is free again.

#include "board/kernel/pci.h"
#include "net/drivers/mux.h"
#include "net/drivers/receive_checksum.h"
#include "net/drivers/umac_control.h"
#include "net/drivers/umac_driver.h"
#include "net/stack/network_lock.h"
#include "net/stack/network_task.h"
#include "platform/bytes.h"
#include "platform/errors.h"
#include "platform/io.h"

#include <cstring>

namespace vireo {

using namespace umac;

uint32_t FlyByDetect = 0;

namespace {

constexpr int check_sequence_size = 4, shortest_received = 64;
constexpr uint16_t ether_type_ip = 0x0800;

void umacHandleRecvInt(void* device);
void umacScrubTxRing(UmacDriver& driver);

void queueJob(UmacDriver& driver, std::atomic<bool>& is_pending, void (*routine)(void*), const char* name) {
    if (is_pending.exchange(true) || netJobAdd(routine, &driver) == 0) return;
    is_pending = false;
    printf("umacIsr: netJobAdd(%s) failed\n", name);
}

} // namespace

// -------------------------------------------------------------------------------------------------- interrupts

void umacIsr(intptr_t device) {
    auto& driver = *reinterpret_cast<UmacDriver*>(device);
    if (driver.read(configuration) & overflowed) {
        driver.write(overflow_acknowledge, 1);
        ++driver.statistics.missed;
    }
    if (driver.is_started) {
        const uint32_t causes = driver.read(interrupts);
        driver.write(interrupts, causes);
        if (causes & sent) umacScrubTxRing(driver);
        if (causes & (received | receive_stalled))
            queueJob(driver, driver.receive_pending, umacHandleRecvInt, "umacHandleRecvInt");
        if (linkStatusVal & link_interrupt_on) {
            linkStatusVal = driver.read(link_interrupt);
            if (linkStatusVal & link_changed) driver.task.queue(PortTask::check_link);
        }
    } else {
        driver.write(interrupts, all_causes);
    }
    kernel::writeRegister(driver.bridge, 4, kernel::readRegister(driver.bridge, 4));
}

// ----------------------------------------------------------------------------------------------------- receiving

static void arm(UmacDriver& driver, int index, Cluster* cluster) {
    driver.receive_ring.give(index, cluster, UmacDriver::data_offset, UmacDriver::buffer_size);
}

bool umacArmRing(UmacDriver& driver) {
    for (int index = 0; index < umac_ring_size; ++index) {
        Cluster* cluster = driver.pool->get();
        if (!cluster) {
            printf("umacConfig: Filling Rx ring, could not get a buffer\n");
            return false;
        }
        arm(driver, index, cluster);
    }
    return true;
}

namespace {

struct Received {
    uint16_t status, checksum;
    int length; // with the check sequence
    uint8_t* frame;
    int frameLength() const { return length - check_sequence_size; }
    uint16_t type() const { return loadBig16(frame + 2 * mac_length); }
};

// Whether the frame is good and may pass. Counts why not.
bool isWanted(UmacDriver& driver, const Received& received) {
    PortStatistics& counted = driver.statistics;
    uint32_t other = 0;
    if (received.status & receive_errors || received.length < shortest_received) {
        const bool is_short = received.status & runt || received.length < shortest_received;
        countReceiveError(driver, received.status & check_sequence_error ? counted.crc_errors
                                  : is_short                             ? counted.length_errors
                                  : received.status & fifo_overrun       ? counted.fifo_overflows
                                                                         : other);
        return false;
    }
    if (driver.mac_state == mac_open ||
        (driver.mac_state == mac_guarded && received.type() == ether_type_eapol))
        return true;
    if (driver.mac_state != mac_guarded) countReceiveError(driver, other);
    return false;
}

// The hardware sums the check sequence too: takes it out again. Words may lie across its odd start.
uint16_t sumWithoutCheckSequence(const Received& received, uint32_t sum_start) {
    const uint8_t* sequence = received.frame + received.frameLength();
    uint32_t words = uint32_t{loadBig16(sequence)} + loadBig16(sequence + 2);
    if ((static_cast<uint32_t>(received.frameLength()) ^ sum_start) & 1)
        words = sequence[0] + uint32_t{loadBig16(sequence + 1)} + (uint32_t{sequence[3]} << 8);
    words = (words & 0xFFFF) + (words >> 16);
    const uint32_t sum = received.checksum + (~words & 0xFFFF);
    return static_cast<uint16_t>((sum & 0xFFFF) + (sum >> 16));
}

// Leaves the hardware's sum behind the frame for whoever checks it.
void addTrailer(const Received& received, uint32_t setup) {
    constexpr uintptr_t alignment = 4;
    const auto end =
        reinterpret_cast<uintptr_t>(received.frame) + static_cast<uintptr_t>(received.frameLength());
    auto* place = reinterpret_cast<uint8_t*>((end + alignment - 1) / alignment * alignment);
    ChecksumTrailer trailer{};
    if (setup && received.type() == ether_type_ip) {
        const auto start = static_cast<uint16_t>(setup & checksum_start);
        trailer = {sumWithoutCheckSequence(received, start), start, ChecksumTrailer::valid};
        ++FlyByDetect;
    }
    std::memcpy(place, &trailer, sizeof trailer);
}

void deliver(UmacDriver& driver, Cluster* cluster, const Received& received, uint32_t checksum_setup_value) {
    addTrailer(received, checksum_setup_value);
    Packet* packet = packetOfCluster(cluster, UmacDriver::data_offset, received.frameLength());
    if (!packet) {
        printf("umacHandleRecv: out of M blocks!\n");
        ++driver.statistics.no_buffer;
        return ClusterPool::free(cluster);
    }
    countReceived(driver, packet->data, packet->length);
    endReceive(&driver, packet);
}

// After an overrun the receiver is set up anew: what it had half received is lost.
void restartReceiver(UmacDriver& driver) {
    constexpr int longest = 10; // ticks
    const uint32_t control = driver.read(receive_control);
    driver.change(configuration, receive_on, 0);
    for (int ticks = 0; ticks < longest && !(driver.read(receive_state) & receive_idle); ++ticks)
        taskDelay(1);
    driver.write(receive_control, control);
    driver.change(configuration, 0, receive_on);
}

void umacHandleRecvInt(void* device) {
    auto& driver = *static_cast<UmacDriver*>(device);
    UmacRing& ring = driver.receive_ring;
    driver.receive_pending = false;
    NetworkLock lock; // once for all that came together
    const uint32_t setup = driver.read(checksum_setup);
    bool has_overrun = false, is_out_of_clusters = false;
    while (driver.is_started) {
        const int index = driver.receive_index;
        volatile Descriptor& descriptor = ring.descriptors[index];
        if (descriptor.status & owned_by_hardware) break;

        Cluster* cluster = ring.clusters[static_cast<size_t>(index)];
        const Received received{descriptor.status, descriptor.checksum, descriptor.length,
                                cluster->memory + UmacDriver::data_offset};
        has_overrun |= (received.status & fifo_overrun) != 0;
        Cluster* replacement = driver.pool->get();
        arm(driver, index, replacement ? replacement : cluster);
        driver.receive_index = UmacRing::after(index);

        if (!replacement) {
            if (!std::exchange(is_out_of_clusters, true)) printf("umacHandleRecv: out of clusters!\n");
            ++driver.statistics.no_buffer;
        } else if (isWanted(driver, received)) {
            deliver(driver, cluster, received, setup);
        } else {
            ClusterPool::free(cluster);
        }
    }
    if (!driver.is_started) return;
    if (has_overrun) {
        printf("umacHandleRecv: RX FIFO overrun\n");
        restartReceiver(driver);
    }
    driver.write(kick, 0);
}

} // namespace

// -------------------------------------------------------------------------------------------------------- sending

namespace {

void countOutcome(UmacDriver& driver, uint16_t status, const uint8_t* frame) {
    PortStatistics& counted = driver.statistics;
    countAddressed(driver, frame);
    if (status & (excessive_collisions | lost_carrier | late_collision))
        ++counted.out_errors, ++driver.mib.out_errors;
    if (status & lost_carrier) ++counted.lost_carrier;
    if (status & late_collision) ++counted.late_collisions;
    if (status & deferred) ++counted.deferred;
    if (status & single_collision) ++counted.single_collisions, ++counted.collisions;
    if (status & multiple_collisions) ++counted.multiple_collisions;
    if (status & (multiple_collisions | excessive_collisions)) counted.collisions += status & collision_count;
}

bool isFull(const UmacDriver& driver) {
    return UmacRing::after(driver.transmit_head) == driver.transmit_tail;
}

int refuseForNow(UmacDriver& driver) {
    driver.transmit_blocked = true;
    return fail(error_no_buffers, end_busy);
}

// The rest of `umacSend`, with the transmit semaphore taken.
int sendNow(UmacDriver& driver, Packet* packet) {
    constexpr int shortest = 60;
    if (isFull(driver)) umacReclaimSent(driver);
    if (isFull(driver)) {
        ++driver.mib.out_discards;
        return refuseForNow(driver);
    }
    int length = packetLength(packet);
    Cluster* cluster = driver.pool->get();
    if (cluster) packetCopyOut(packet, 0, cluster->memory, length);
    m_freem(packet);
    if (!cluster) {
        ++driver.mib.out_discards;
        return error_again;
    }
    if (std::memcmp(cluster->memory + mac_length, driver.station_address, mac_length) != 0) {
        ClusterPool::free(cluster);
        return -1;
    }
    if (length < shortest) {
        std::memset(cluster->memory + length, 0, static_cast<size_t>(shortest - length));
        length = shortest;
    }
    countSent(driver, length);
    const int head = driver.transmit_head;
    driver.transmit_head = UmacRing::after(head);
    driver.transmit_ring.give(head, cluster, 0, length);
    driver.write(kick, 0);
    return 0;
}

} // namespace

void umacReclaimSent(UmacDriver& driver) {
    while (driver.transmit_tail != driver.transmit_head) {
        const uint16_t status = driver.transmit_ring.descriptors[driver.transmit_tail].status;
        if (status & owned_by_hardware) return;
        Cluster* cluster =
            std::exchange(driver.transmit_ring.clusters[static_cast<size_t>(driver.transmit_tail)], nullptr);
        countOutcome(driver, status, cluster->memory);
        ClusterPool::free(cluster);
        driver.transmit_tail = UmacRing::after(driver.transmit_tail);
    }
}

int umacSend(EndObject* device, Packet* packet) {
    auto& driver = static_cast<UmacDriver&>(*device);
    const int length = packetLength(packet);
    if (length < ethernet_header || length > largest_frame) {
        m_freem(packet);
        return error_no_buffers;
    }
    if (!mayLeave(driver, packet)) {
        m_freem(packet);
        return 0;
    }
    if (driver.is_stopped_for_restart || !driver.is_started) return refuseForNow(driver);
    SemaphoreLock lock(driver.transmit_semaphore);
    return sendNow(driver, packet);
}

namespace {

void tellSenders(void* device) {
    auto& driver = *static_cast<UmacDriver*>(device);
    driver.transmit_pending = false;
    if (!driver.is_started || driver.is_stopped_for_restart || !driver.transmit_blocked) return;
    driver.transmit_blocked = false;
    muxTxRestart(&driver);
}

// Short enough for the interrupt handler: a job for each frame would have the network task run for each.
void umacScrubTxRing(UmacDriver& driver) {
    umacReclaimSent(driver);
    if (driver.transmit_blocked) queueJob(driver, driver.transmit_pending, tellSenders, "umacScrubTxRing");
}

} // namespace

} // namespace vireo
