#include "net/drivers/rtl_driver.h"

#include "board/kernel/memory.h"
#include "net/drivers/mux.h"
#include "net/drivers/rtl_control.h"
#include "net/stack/network_task.h"
#include "platform/errors.h"
#include "platform/io.h"
#include "platform/symbols.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace vireo {

using namespace rtl8139;

int rtlRsize = 6, rtlTsize = 6;

namespace {

constexpr uint16_t chip_rtl8139c_plus = 9;
constexpr int cluster_size = 1596, extra_clusters = 512;

constexpr uint32_t flags_when_running =
    end_up | end_broadcast | end_running | end_simplex | end_multicast | end_counts_itself;

constexpr uint32_t receive_setup = 0x6E00; // FIFO threshold and bursts
constexpr uint16_t plus_mode = 0x23;       // rings both ways, and check sums
constexpr uint16_t largest_received = 1536, mitigation = 0x5555;
constexpr uint8_t early_transmit_value = 0x30;

constexpr int request_100 = 0x40046908, request_ninth_field = 0x40046909;

RtlDriver& of(EndObject* device) {
    return static_cast<RtlDriver&>(*device);
}

} // namespace

// --------------------------------------------------------------------------------------------------------- memory

bool RtlRing::create(int power) {
    constexpr size_t alignment = 256;
    const size_t count = size_t{1} << std::clamp(power, 2, 7);
    memory.reset(memalign(alignment, count * sizeof(Descriptor)));
    if (!memory) return false;
    std::memset(memory.get(), 0, count * sizeof(Descriptor));
    descriptors = static_cast<Descriptor*>(memory.get());
    clusters.assign(count, nullptr);
    return true;
}

// The status goes last: with it the chip takes over.
void RtlRing::give(int index, Cluster* cluster, int offset, uint32_t status) {
    clusters[static_cast<size_t>(index)] = cluster;
    volatile Descriptor& descriptor = descriptors[index];
    descriptor.vlan = 0;
    descriptor.buffer_high = 0;
    descriptor.buffer = kernel::physical(cluster->memory + offset);
    descriptor.status = status | endFlag(index);
}

void RtlRing::scrub() {
    for (int index = 0; index < size(); ++index) {
        descriptors[index].status = 0;
        if (Cluster*& cluster = clusters[static_cast<size_t>(index)]) {
            ClusterPool::free(cluster);
            cluster = nullptr;
        }
    }
}

bool rtlInitMem(RtlDriver& driver) {
    if (!driver.receive_ring.create(rtlRsize) || !driver.transmit_ring.create(rtlTsize)) return false;
    driver.pool = ClusterPool::create(cluster_size, driver.receive_ring.size() + driver.transmit_ring.size() +
                                                        extra_clusters);
    return driver.pool;
}

RtlDriver::~RtlDriver() {
    task.stop();
    forgetPort(this);
    receive_ring.scrub();
    transmit_ring.scrub();
    if (pool) pool->remove();
    endUnload(this);
}

// --------------------------------------------------------------------------------------------------- start and stop

// Everything between a reset and the start. False when the chip does not come back or the card has no address.
static bool rtlRestartSetup(RtlDriver& driver) {
    setUpPciBursts(rtl_places[driver.unit].bus);
    if (!driver.chip.reset() || !takeStationAddress(driver)) return false;
    printf("rtlStart: Set ETTHR to 0x30\n");
    driver.chip.configure(driver.station_address, early_transmit_value);
    const uint8_t* address = driver.station_address;
    printf("rtlRestartSetup: device.macAddr = %02x:%02x:%02x:%02x:%02x:%02x\n", address[0], address[1],
           address[2], address[3], address[4], address[5]);
    if (driver.multicast.size() > 0) rtlAddrFilterSet(driver);
    rtlMediaConfig(driver);
    return true;
}

static int rtlStart(EndObject* device) {
    RtlDriver& driver = of(device);
    const RtlChip& chip = driver.chip;
    driver.receive_index = driver.transmit_head = driver.transmit_tail = 0;
    if (!rtlArmRing(driver)) return -1;
    if (intConnect(driver.vector, rtlInt, reinterpret_cast<intptr_t>(&driver)) != 0) {
        printf("rtlStart: SYS_INT_CONNECT: ERROR\n");
        return -1;
    }
    chip.write(command, command_receive | command_transmit);
    printf("rtlStart: DISABLE PCI multiple Read/Write\n");
    chip.write(plus_command, plus_mode);
    chip.setRings(heapWord(driver.receive_ring.memory.get()), heapWord(driver.transmit_ring.memory.get()));
    chip.write(transmit_config, transmit_setup);
    chip.write(receive_config, receive_setup);
    uint32_t accepted = accept_own | accept_multicast | accept_broadcast;
    if (driver.flags & end_promiscuous) accepted |= accept_all;
    chip.write(receive_config, chip.read(receive_config) | accepted);
    chip.write(largest_receive, largest_received);
    chip.write(multicast_low, ~0u);
    chip.write(multicast_high, ~0u);
    chip.write(missed_frames, 0);
    chip.write(interrupt_mitigation, mitigation);
    driver.is_started = true;
    rtlLinkDetect(driver, stateOfNewLink());
    chip.write(interrupt_mask, rtl_interrupts);
    return 0;
}

// From here on `rtlSend` refuses, so whoever is in the middle of it has to get out first.
static int rtlStop(EndObject* device) {
    RtlDriver& driver = of(device);
    {
        SemaphoreLock lock(driver.transmit_semaphore);
        driver.is_started = false;
    }
    driver.receive_pending = driver.transmit_pending = false;
    driver.chip.write(interrupt_mask, 0);
    driver.chip.write(command, 0);
    intDisconnect(driver.vector);
    driver.transmit_ring.scrub();
    driver.receive_ring.scrub();
    return 0;
}

static int rtlRestart(RtlDriver& driver) {
    SemaphoreLock lock(driver.task.turn());
    rtlStop(&driver);
    if (!rtlRestartSetup(driver) || rtlStart(&driver) != 0) {
        publishLinkDown(driver);
        return -1;
    }
    driver.flags = flags_when_running;
    netJobAdd([](void* device) { muxTxRestart(static_cast<RtlDriver*>(device)); }, &driver);
    return 0;
}

int RtlDriver::restart() {
    return rtlRestart(*this);
}

int fpDriverRestartRealtek(EndObject* device) {
    return fpDriverRestart(of(device));
}

// The record goes when the jobs that were queued for it are done.
static int rtlUnload(EndObject* device) {
    if (of(device).is_started) rtlStop(device);
    const auto remove = [](void* driver) { delete static_cast<RtlDriver*>(driver); };
    return netJobAdd(remove, &of(device));
}

// ------------------------------------------------------------------------------------------------------- requests

void rtlAddrFilterSet(RtlDriver& driver) {
    uint64_t filter = 0;
    for (int i = 0; i < driver.multicast.size(); ++i)
        filter |= uint64_t{1} << (etherCrc(driver.multicast.at(i)) >> 26);
    driver.chip.write(multicast_low, static_cast<uint32_t>(filter));
    driver.chip.write(multicast_high, static_cast<uint32_t>(filter >> 32));
}

static int rtlMCastAddrAdd(EndObject* device, const uint8_t* address) {
    if (device->multicast.add(address) == MulticastList::changed) rtlAddrFilterSet(of(device));
    return 0;
}

static int rtlMCastAddrDel(EndObject* device, const uint8_t* address) {
    if (device->multicast.remove(address) == MulticastList::changed) rtlAddrFilterSet(of(device));
    return 0;
}

static const MulticastList* rtlMCastAddrGet(EndObject* device) {
    return &device->multicast;
}

static int rtlIoctl(EndObject* device, int request, intptr_t argument) {
    RtlDriver& driver = of(device);
    switch (request) {
    case end_set_flags:
        portIoctl(driver, request, argument);
        rtlAddrFilterSet(driver);
        return 0;
    case request_100:
        return storeNumber(argument, 100);
    case request_ninth_field:
        return storeNumber(argument, static_cast<int>(driver.ninth_field));
    case end_get_header_length:
        return storeNumber(argument, ethernet_header);
    case end_loop_back:
        if (argument == 0) printf("rtlIoctl: loopback ends with the next restart\n");
        return portIoctl(driver, request, argument);
    default:
        return portIoctl(driver, request, argument);
    }
}

static void rtlClearStats() {
    printf("rtlClearStats: Operation not supported\n");
}
static const ConsoleRoutine offer{"rtlClearStats", rtlClearStats};

static int rtlNotSupported(EndObject*, Packet*) {
    return -1;
}

static constexpr EndFunctions rtlFuncTable = {
    rtlStart,
    rtlStop,
    rtlUnload,
    rtlIoctl,
    rtlSend,
    rtlMCastAddrAdd,
    rtlMCastAddrDel,
    rtlMCastAddrGet,
    rtlNotSupported,
    rtlNotSupported,
    endEtherAddressForm,
    endEtherPacketData,
    endEtherPacketAddresses,
};

// --------------------------------------------------------------------------------------------------------- loading

// UNIT:MEMORY_BASE:IO_BASE:PCI_OFFSET:VECTOR:LEVEL:RING_ADDRESS:RING_SIZE:NUMBER:NUMBER:DATA_OFFSET:FLAGS, where -1 stands for
// "none". The chip is reached through its memory window, and the rings are always allocated.
bool rtlInitParse(RtlDriver& driver, const char* init_string) {
    int64_t memory_base, io_base, pci_offset, level, ring_address, ring_size, offset, flags;
    const int fields = std::sscanf(init_string, "%d:%li:%li:%li:%d:%li:%li:%li:%li:%li:%li:%li", &driver.unit,
                                   &memory_base, &io_base, &pci_offset, &driver.vector, &level, &ring_address,
                                   &ring_size, &driver.ninth_field, &driver.tenth_field, &offset, &flags);
    const bool is_unit = driver.unit >= 0 && driver.unit < rtl_units;
    if (fields != 12 || !is_unit || (memory_base == -1 && io_base == -1) || ring_address != -1) return false;
    driver.chip = RtlChip(static_cast<uint32_t>(memory_base != -1 ? memory_base : io_base));
    return true;
}

EndObject* rtlEndLoad(char* init_string) {
    if (!*init_string) {
        std::strcpy(init_string, "rtlcp");
        return nullptr;
    }
    auto driver = std::make_unique<RtlDriver>();
    usePort(driver.get());
    publishMacState(mac_loading);
    if (!rtlInitParse(*driver, init_string) || !rtlInitMem(*driver) || !driver->chip.isKnown()) return nullptr;
    driver->media.chip_type = chip_rtl8139c_plus;
    publishMacState(mac_loaded);
    if (endInit(driver.get(), "rtlcp", driver->unit, "RTL8139C+ Fast Ethernet Enhanced Network Driver",
                &rtlFuncTable) != 0 ||
        !driver->task.start(*driver) || !rtlRestartSetup(*driver))
        return nullptr;
    endMibInit(driver.get(), interface_ethernet, driver->station_address, ethernet_mtu, 0);
    driver->flags = flags_when_running;
    return driver.release();
}

EndObject* sysRtlEndLoad(char* init_string, void*) {
    if (!*init_string) return rtlEndLoad(init_string);
    constexpr int interrupt_level = 0;
    const int unit = std::atoi(init_string);
    if (unit < 0 || unit >= rtl_units || !sysRtlPciInit(unit)) return nullptr;
    char text[longest_init_string];
    std::snprintf(text, sizeof text, "%d:0x%x:0x%x:0x%x:%d:%d:-1:-1:-1:0x%x:%d:0x%x", unit,
                  rtl_places[unit].registers, 0, 0, rtl_places[unit].vector, interrupt_level, 0,
                  RtlDriver::data_offset, 0xA0000);
    EndObject* device = rtlEndLoad(text);
    if (!device) printf("rtlEndLoad: Failed to load driver\n");
    return device;
}

} // namespace vireo
