#include "net/drivers/end.h"

#include "platform/bytes.h"
#include "platform/errors.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace vireo {
namespace {

constexpr int type_offset = 12;
constexpr int first_ether_type = 1501; // up to here the field is the length of an 802.3 frame
constexpr uint8_t snap_sap = 0xAA;
constexpr int snap_header = 8, snap_type_offset = ethernet_header + 6;

} // namespace

int endInit(EndObject* device, const char* name, int unit, const char* description,
            const EndFunctions* functions) {
    std::snprintf(device->name, sizeof device->name, "%s", name);
    device->unit = unit;
    std::snprintf(device->description, sizeof device->description, "%s", description);
    device->functions = functions;
    device->transmit_semaphore = semBCreate(0, 1);
    return device->transmit_semaphore ? 0 : -1;
}

void endMibInit(EndObject* device, int type, const uint8_t* address, int mtu, uint32_t speed) {
    device->mib = {};
    device->mib.type = uint32_t(type);
    device->mib.mtu = uint32_t(mtu);
    device->mib.speed = speed;
    device->mib.address_length = mac_length;
    std::memcpy(device->mib.address, address, mac_length);
    std::memcpy(device->address, address, mac_length);
    std::snprintf(device->mib.description, sizeof device->mib.description, "%s", device->description);
}

void endUnload(EndObject* device) {
    if (device->transmit_semaphore) semDelete(device->transmit_semaphore);
    device->transmit_semaphore = nullptr;
}

Packet* endEtherAddressForm(Packet* packet, const uint8_t* source, const LinkAddress& destination) {
    packet = m_prepend(packet, ethernet_header);
    if (!packet) return nullptr;
    std::memcpy(packet->data, destination.address, mac_length);
    if (source) {
        std::memcpy(packet->data + mac_length, source, mac_length);
    } else {
        std::memset(packet->data + mac_length, 0, mac_length);
    }
    storeBig16(packet->data + type_offset, destination.type);
    return packet;
}

bool endEtherPacketData(const Packet* packet, LinkHeader* header) {
    uint8_t start[ethernet_header + snap_header];
    const int length = packetCopyOut(packet, 0, start, sizeof start);
    if (length < ethernet_header) return false;
    *header = {};
    header->type = loadBig16(start + type_offset);
    if (header->type >= first_ether_type) return true;
    if (length == ethernet_header) return false;
    header->type = start[ethernet_header];
    if (header->type == snap_sap) {
        if (length < int(sizeof start)) return false;
        header->type = loadBig16(start + snap_type_offset);
        header->data_offset = ethernet_header + snap_header;
    }
    return true;
}

bool endEtherPacketAddresses(const Packet* packet, LinkAddress* source, LinkAddress* destination) {
    uint8_t start[ethernet_header];
    if (packetCopyOut(packet, 0, start, sizeof start) < ethernet_header) return false;
    std::memcpy(destination->address, start, mac_length);
    std::memcpy(source->address, start + mac_length, mac_length);
    source->type = destination->type = loadBig16(start + type_offset);
    return true;
}

int MulticastList::add(const uint8_t* address) {
    for (Entry& entry : entries_) {
        if (!std::memcmp(entry.address, address, mac_length)) return ++entry.users, 0;
    }
    Entry entry{.address = {}, .users = 1};
    std::memcpy(entry.address, address, mac_length);
    entries_.push_back(entry);
    return changed;
}

int MulticastList::remove(const uint8_t* address) {
    const auto entry = std::find_if(entries_.begin(), entries_.end(), [address](const Entry& candidate) {
        return !std::memcmp(candidate.address, address, mac_length);
    });
    if (entry == entries_.end()) return error_invalid;
    if (--entry->users > 0) return 0;
    entries_.erase(entry);
    return changed;
}

} // namespace vireo
