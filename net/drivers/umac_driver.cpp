#include "net/drivers/umac_driver.h"

#include "board/kernel/memory.h"
#include "board/kernel/pci.h"
#include "datastore/dm.h"
#include "net/drivers/mux.h"
#include "net/drivers/umac_control.h"
#include "net/stack/network_task.h"
#include "platform/errors.h"
#include "platform/io.h"
#include "platform/kernel_layer.h"

#include <cstdio>
#include <cstring>

namespace vireo {

using namespace umac;

namespace {

constexpr char device_name[] = "qvmac";
constexpr int cluster_size = 1596, clusters = 1024;
constexpr uint32_t flags_when_running =
    end_up | end_broadcast | end_running | end_multicast | end_counts_itself;

constexpr uint32_t running_configuration = receive_on | transmit_on | not_gigabit;
constexpr uint32_t sum_from_source_address = checksum_on | 26;
constexpr uint32_t timing_value = 0x602000;

constexpr int get_link_block = int(0xC004690E), get_media_block = int(0xC004690F);

UmacDriver* loaded = nullptr; // the board has one

UmacDriver& of(EndObject* device) {
    return static_cast<UmacDriver&>(*device);
}

uint32_t readWord(uint32_t address) {
    return kernel::readRegister(address, 4);
}
void setBits(uint32_t address, uint32_t clear, uint32_t set) {
    kernel::writeRegister(address, 4, (readWord(address) & ~clear) | set);
}

} // namespace

uint32_t UmacDriver::read(uint32_t offset) const {
    const int state = intLock();
    const uint32_t value = readWord(asic + mac_block - asic_block + offset);
    intUnlock(state);
    return value;
}

void UmacDriver::write(uint32_t offset, uint32_t value) const {
    const int state = intLock();
    kernel::writeRegister(asic + mac_block - asic_block + offset, 4, value);
    intUnlock(state);
}

// --------------------------------------------------------------------------------------------------------- memory

bool UmacRing::create() {
    constexpr size_t alignment = 256, size = umac_ring_size * sizeof(Descriptor);
    memory.reset(memalign(alignment, size));
    if (!memory) return false;
    std::memset(memory.get(), 0, size);
    descriptors = static_cast<Descriptor*>(memory.get());
    return true;
}

// The status goes last: with it the hardware takes over.
void UmacRing::give(int index, Cluster* cluster, int offset, int length) {
    clusters[static_cast<size_t>(index)] = cluster;
    volatile Descriptor& descriptor = descriptors[index];
    descriptor.buffer = kernel::physical(cluster->memory + offset);
    descriptor.length = static_cast<uint16_t>(length);
    descriptor.status = owned_by_hardware;
}

void UmacRing::clear() {
    for (int index = 0; descriptors && index < umac_ring_size; ++index) {
        descriptors[index].status = 0;
        if (Cluster* cluster = std::exchange(clusters[static_cast<size_t>(index)], nullptr))
            ClusterPool::free(cluster);
    }
}

static bool umacInitMem(UmacDriver& driver) {
    printf("umacInitMem: cacheDmaMalloc 0x%x bytes\n",
           static_cast<unsigned>(umac_ring_size * sizeof(Descriptor)));
    if (!driver.receive_ring.create()) {
        printf("umacInitMem: Rx ring alloc failed\n");
        return false;
    }
    if (!driver.transmit_ring.create()) {
        printf("umacInitMem: Tx ring alloc failed\n");
        return false;
    }
    driver.pool = ClusterPool::create(cluster_size, clusters);
    if (!driver.pool) printf("umacInitMem: system memory unavailable\n");
    return driver.pool;
}

UmacDriver::~UmacDriver() {
    task.stop();
    forgetPort(this);
    if (loaded == this) loaded = nullptr;
    receive_ring.clear();
    transmit_ring.clear();
    if (pool) pool->remove();
    endUnload(this);
}

// --------------------------------------------------------------------------------------------------- start and stop

void umacSetStationAddress(UmacDriver& driver) {
    const uint8_t* address = driver.station_address;
    driver.write(address_high, uint32_t{address[0]} << 8 | address[1]);
    driver.write(address_middle, uint32_t{address[2]} << 8 | address[3]);
    driver.write(address_low, uint32_t{address[4]} << 8 | address[5]);
}

void umacAddrFilterSet(UmacDriver& driver, bool clear_first) {
    uint32_t words[2] = {driver.read(filter_low), driver.read(filter_high)};
    if (clear_first) words[0] = words[1] = 0;
    for (int i = 0; i < driver.multicast.size(); ++i) {
        const uint32_t crc = etherCrc(driver.multicast.at(i));
        uint32_t hash = 0; // the low six bits, turned round
        for (int bit = 0; bit < 6; ++bit)
            hash = hash << 1 | (crc >> bit & 1);
        words[hash >> 5] |= 1u << (hash & 31);
    }
    driver.write(filter_low, words[0]);
    driver.write(filter_high, words[1]);
}

static bool umacConfig(UmacDriver& driver) {
    driver.configuration = running_configuration;
    if (driver.flags & end_promiscuous) driver.configuration |= promiscuous;
    driver.write(configuration, not_gigabit);
    driver.write(receive_ring, heapWord(driver.receive_ring.memory.get()));
    driver.write(transmit_ring, heapWord(driver.transmit_ring.memory.get()));
    driver.write(checksum_setup, 0);
    driver.write(checksum_setup, sum_from_source_address);
    constexpr uint32_t size = (umac_ring_size - 1) / 4;
    driver.write(ring_sizes, size << 24 | size << 16);
    umacSetStationAddress(driver);
    driver.write(timing, timing_value);
    if (driver.multicast.size() > 0) umacAddrFilterSet(driver, false);
    driver.receive_index = driver.transmit_head = driver.transmit_tail = 0;
    return umacArmRing(driver);
}

static void shutDownReceiver(UmacDriver& driver) {
    constexpr int longest = 10; // ticks
    driver.change(configuration, receive_on, 0);
    for (int ticks = 0; ticks < longest && !(driver.read(receive_state) & receive_idle); ++ticks)
        taskDelay(1);
}

static bool umacRestartSetup(UmacDriver& driver) {
    shutDownReceiver(driver);
    driver.is_started = false;
    driver.write(configuration, not_gigabit);
    driver.receive_ring.clear();
    driver.transmit_ring.clear();
    return umacConfig(driver);
}

static int umacStart(EndObject* device) {
    UmacDriver& driver = of(device);
    if (intConnect(driver.vector, umacIsr, reinterpret_cast<intptr_t>(&driver)) != 0) {
        printf("umacStart: eztIntSet ERROR!\n");
        return -1;
    }
    driver.is_started = true;
    driver.receive_pending = driver.transmit_pending = false;
    driver.write(interrupts, all_enables);
    driver.write(configuration, driver.configuration);
    driver.jumpers = jumperWord(dmGetUint32D(key_port_auto_negotiation, 1), dmGetUint32D(key_port_duplex, 0),
                                dmGetUint32D(key_port_speed, 1));
    driver.applyJumpers();
    driver.write(kick, 0);
    return 0;
}

static int umacStop(EndObject* device) {
    UmacDriver& driver = of(device);
    shutDownReceiver(driver);
    driver.is_started = false;
    driver.write(interrupts, all_causes);
    umacLinkInterrupts(driver, false);
    driver.write(configuration, not_gigabit);
    if (intDisconnect(driver.vector) != 0) printf("umacStop: eztIntClear ERROR!\n");
    driver.receive_ring.clear();
    driver.transmit_ring.clear();
    return 0;
}

// The rings go on; the station address and the filter come back when the link is up again.
int UmacDriver::restart() {
    constexpr int hundred_milliseconds = 10, ten_milliseconds = 1;
    SemaphoreLock lock(task.turn());
    publishMacState(mac_closed);
    takeStationAddress(*this);
    taskDelay(hundred_milliseconds);
    for (const uint32_t offset : {address_high, address_middle, address_low, filter_high, filter_low})
        write(offset, 0);
    change(channels, channel_enable, channel_hold);
    publishMacState(mac_closed);
    taskDelay(ten_milliseconds);
    flags = flags_when_running;
    applyJumpers();
    return 0;
}

int fpDriverRestartUmac(EndObject* device) {
    return fpDriverRestart(of(device));
}

// The record goes when the jobs that were queued for it are done.
static int umacUnload(EndObject* device) {
    printf("umacUnload: Unloading UMAC....\n");
    if (of(device).is_started) umacStop(device);
    const auto remove = [](void* driver) { delete static_cast<UmacDriver*>(driver); };
    return netJobAdd(remove, &of(device));
}

// ------------------------------------------------------------------------------------------------------- requests

static int umacMCastAddrAdd(EndObject* device, const uint8_t* address) {
    if (device->multicast.add(address) == MulticastList::changed) umacAddrFilterSet(of(device), false);
    return 0;
}

static int umacMCastAddrDel(EndObject* device, const uint8_t* address) {
    if (device->multicast.remove(address) == MulticastList::changed) umacAddrFilterSet(of(device), true);
    return 0;
}

static const MulticastList* umacMCastAddrGet(EndObject* device) {
    return &device->multicast;
}

template<class Block>
static int storeBlock(intptr_t pointer, const Block& block) {
    if (!pointer) return error_invalid;
    std::memcpy(reinterpret_cast<void*>(pointer), &block, sizeof block);
    return 0;
}

static int umacIoctl(EndObject* device, int request, intptr_t argument) {
    UmacDriver& driver = of(device);
    const PortMedia& media = driver.media;
    switch (request) {
    case get_link_block:
        return storeBlock(argument,
                          UmacLinkBlock{driver.phy.identifier, driver.phy.part, driver.phy.revision, g_miiaddr,
                                        driver.link_state, driver.flow_control, driver.master_slave});
    case get_media_block:
        return storeBlock(argument, UmacMediaBlock{media.chip_type, static_cast<uint16_t>(media.configuration),
                                                   media.negotiation, media.mau_type, media.jack_type,
                                                   static_cast<uint16_t>(driver.jumpers)});
    case int(0xC0046915): // requests of other drivers' tools, which have nothing to do here
    case int(0xC0046920):
    case int(0xC0046921):
        return 0;
    case 0x40046909: // and these only the other driver answers
    case end_get_header_length:
    case 0x40046514:
        return -1;
    default:
        return portIoctl(driver, request, argument);
    }
}

static int umacNotSupported(EndObject*, Packet*) {
    return -1;
}

static constexpr EndFunctions umacFuncTable = {
    umacStart,
    umacStop,
    umacUnload,
    umacIoctl,
    umacSend,
    umacMCastAddrAdd,
    umacMCastAddrDel,
    umacMCastAddrGet,
    umacNotSupported,
    umacNotSupported,
    endEtherAddressForm,
    endEtherPacketData,
    endEtherPacketAddresses,
};

// --------------------------------------------------------------------------------------------------------- loading

static void setUpAsic(const UmacDriver& driver) {
    constexpr uint32_t controller_interrupts = 0x3C0000;
    const uint32_t interrupt_handler = driver.asic + interrupt_block - asic_block;
    setBits(driver.asic + 3 * 4, 1, 0);
    setBits(driver.asic + 4 * 4, 0, 1);
    kernel::writeRegister(driver.bridge + 4, 4, 14);
    setBits(driver.bridge + 4, 0, 1);
    setBits(interrupt_handler, 0, controller_interrupts);
    setBits(interrupt_handler + 3 * 4, 0, controller_interrupts);
}

static bool umacInitParse(UmacDriver& driver, const char* init_string) {
    if (std::sscanf(init_string, "%d", &driver.unit) == 1) return true;
    printf("umacInitParse: Failed to find unit argument\n");
    return false;
}

static EndObject* umacEndLoad(std::unique_ptr<UmacDriver> driver, const char* init_string) {
    if (loaded) return nullptr;
    usePort(driver.get());
    publishMacState(mac_loading);
    setUpAsic(*driver);
    if (!umacInitParse(*driver, init_string)) return nullptr;
    if (!takeStationAddress(*driver)) {
        printf("umacEndLoad: sysGetMacAddr failed.\n");
        return nullptr;
    }
    if (endInit(driver.get(), device_name, driver->unit, "QV UMAC Enhanced Network Driver", &umacFuncTable) !=
        0)
        return nullptr;
    constexpr uint32_t speed = 10'000'000;
    endMibInit(driver.get(), interface_ethernet, driver->station_address, ethernet_mtu, speed);
    publishMacState(mac_loaded);
    if (!umacInitMem(*driver) || !umacRestartSetup(*driver) || !driver->task.start(*driver)) {
        printf("umacEndLoad: Interface UMAC lan initialization failure\n");
        return nullptr;
    }
    driver->link_state = link_is_up;
    driver->flags = flags_when_running;
    printf("umacEndLoad: Done loading UMAC\n");
    return loaded = driver.release();
}

EndObject* sysUmacEndLoad(char* init_string, void*) {
    if (!*init_string) {
        std::strcpy(init_string, device_name);
        return nullptr;
    }
    int bus, number, function;
    if (pciFindDevice(pci_vendor, pci_device, 0, &bus, &number, &function) != 0) {
        printf("sysPciInit: eztPciFind: Device NOT found!!! - Aborting...\n");
        return nullptr;
    }
    auto driver = std::make_unique<UmacDriver>();
    driver->bridge = pciGetBaseAddress(bus, 0) + bridge_block;
    driver->asic = pciGetBaseAddress(bus, 1) + asic_block;
    driver->vector = pciGetVector(bus);
    printf("\n*****sysUmacEndLoad: BAR0 = (0x%x), BAR1 = (0x%x), IRQNUM = (0x%x), UmacBaseAddr = (0x%x) \n",
           driver->bridge, driver->asic, static_cast<unsigned>(driver->vector),
           driver->asic + mac_block - asic_block);
    EndObject* device = umacEndLoad(std::move(driver), init_string);
    if (!device) printf("UmacEndLoad: Failed to load driver\n");
    return device;
}

} // namespace vireo
