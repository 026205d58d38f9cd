#include "net/drivers/mux.h"

#include "platform/errors.h"

#include <algorithm>
#include <cassert>
#include <cstdio>
#include <cstring>
#include <list>

namespace vireo {

struct MuxBinding {
    EndObject* device;
    MuxProtocol protocol;
    uint32_t number = 0; // they count up
};

namespace {

// Both are short, and touched only between two waits of a task.
std::vector<EndObject*> devices;
std::list<MuxBinding> bindings; // newest last

bool special(int type) {
    return type == mux_leftover || type == mux_every_frame;
}

bool exists(const MuxBinding* binding) {
    return std::any_of(bindings.begin(), bindings.end(),
                       [binding](const MuxBinding& candidate) { return &candidate == binding; });
}

bool exists(const EndObject* device) {
    return std::find(devices.begin(), devices.end(), device) != devices.end();
}

std::vector<MuxBinding*> bindingsOf(const EndObject* device) {
    std::vector<MuxBinding*> result;
    for (MuxBinding& binding : bindings) {
        if (binding.device == device) result.push_back(&binding);
    }
    return result;
}

// A protocol may bind and unbind while it looks at a frame, so the list is looked through again for each.
MuxBinding* find(const EndObject* device, int type, uint32_t after = 0) {
    for (MuxBinding& binding : bindings) {
        if (binding.device == device && binding.protocol.type == type && binding.number > after)
            return &binding;
    }
    return nullptr;
}

bool offer(MuxBinding* binding, Packet* packet, const LinkHeader& header) {
    return binding && binding->protocol.receive(binding->protocol.argument, header.type, packet, header);
}

// Several protocols may have one of the special types. True when one took the packet.
bool offerToAll(EndObject* device, int type, Packet* packet, const LinkHeader& header) {
    uint32_t last = 0;
    while (MuxBinding* binding = find(device, type, last)) {
        last = binding->number;
        if (offer(binding, packet, header)) return true;
    }
    return false;
}

void receive(EndObject* device, Packet* packet) {
    packet->device = device;
    LinkHeader header;
    if (!endEtherPacketData(packet, &header)) {
        ++device->mib.in_errors;
        m_freem(packet);
        return;
    }
    if (packet->data[0] & 1) {
        const bool all =
            std::all_of(packet->data, packet->data + mac_length, [](uint8_t byte) { return byte == 0xFF; });
        packet->flags |= all ? Packet::broadcast : Packet::multicast;
    }
    offerToAll(device, mux_every_frame, packet, header);
    if (offer(find(device, header.type), packet, header)) return;
    if (offerToAll(device, mux_leftover, packet, header)) return;
    ++device->mib.in_unknown;
    m_freem(packet);
}

} // namespace

void muxLibInit() {}

// ----------------------------------------------------------------------------------------------------- devices

EndObject* muxDevLoad(int unit, EndLoad load, const char* init_string, bool loan, void* board) {
    (void)loan; // every driver copies into its own clusters
    char name[longest_init_string] = "";
    load(name, board);
    if (!name[0] || endFindByName(name, unit)) return nullptr;

    char text[longest_init_string];
    const int length = std::snprintf(text, sizeof text, "%d:%s", unit, init_string);
    if (length >= int(sizeof text)) return nullptr;
    EndObject* device = load(text, board);
    if (!device) return nullptr;
    device->receive = receive;
    devices.push_back(device);
    device->mib.index = uint32_t(devices.size());
    return device;
}

int muxDevStart(EndObject* device) {
    return exists(device) && device->functions->start(device) == 0 ? 0 : -1;
}

int muxDevUnload(EndObject* device) {
    if (!exists(device)) return -1;
    for (MuxBinding* binding : bindingsOf(device)) {
        if (!exists(binding)) continue;
        const MuxProtocol protocol = binding->protocol;
        bindings.remove_if([binding](const MuxBinding& candidate) { return &candidate == binding; });
        if (protocol.shutdown) protocol.shutdown(protocol.argument);
    }
    devices.erase(std::find(devices.begin(), devices.end(), device));
    return device->functions->unload(device) == 0 ? 0 : -1;
}

EndObject* endFindByName(const char* name, int unit) {
    const auto device = std::find_if(devices.begin(), devices.end(), [name, unit](const EndObject* candidate) {
        return candidate->unit == unit && !std::strcmp(candidate->name, name);
    });
    return device == devices.end() ? nullptr : *device;
}

void muxTxRestart(EndObject* device) {
    for (MuxBinding* binding : bindingsOf(device)) {
        if (exists(binding) && binding->protocol.restart) binding->protocol.restart(binding->protocol.argument);
    }
}

// --------------------------------------------------------------------------------------------------- protocols

MuxBinding* muxBind(const char* device_name, int unit, const MuxProtocol& protocol) {
    assert(protocol.receive);
    EndObject* device = endFindByName(device_name, unit);
    if (!device || (!special(protocol.type) && muxTypeInUse(device, protocol.type))) return nullptr;
    static uint32_t last_number = 0;
    bindings.push_back({device, protocol, ++last_number});
    return &bindings.back();
}

int muxUnbind(MuxBinding* binding, int type, MuxReceive receive) {
    if (!exists(binding) || binding->protocol.type != type || binding->protocol.receive != receive) return -1;
    bindings.remove_if([binding](const MuxBinding& candidate) { return &candidate == binding; });
    return 0;
}

bool muxTypeInUse(EndObject* device, int type) {
    return find(device, type) != nullptr;
}

EndObject* muxDevice(MuxBinding* binding) {
    return exists(binding) ? binding->device : nullptr;
}

int muxSend(MuxBinding* binding, Packet* packet) {
    EndObject* device = muxDevice(binding);
    if (!device) {
        m_freem(packet);
        return error_network_down;
    }
    return device->functions->send(device, packet);
}

int muxIoctl(MuxBinding* binding, int request, intptr_t argument) {
    EndObject* device = muxDevice(binding);
    return device ? device->functions->ioctl(device, request, argument) : error_network_down;
}

Packet* muxAddressForm(MuxBinding* binding, Packet* packet, const uint8_t* source,
                       const LinkAddress& destination) {
    EndObject* device = muxDevice(binding);
    if (!device) {
        m_freem(packet);
        return nullptr;
    }
    return device->functions->formAddress(packet, source ? source : device->address, destination);
}

Packet* muxLinkHeaderCreate(MuxBinding* binding, Packet* packet, uint16_t type) {
    return muxAddressForm(binding, packet, nullptr,
                          {.address = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, .type = type});
}

int muxMCastAddrAdd(MuxBinding* binding, const uint8_t* address) {
    EndObject* device = muxDevice(binding);
    return device ? device->functions->multicastAdd(device, address) : error_network_down;
}

int muxMCastAddrDel(MuxBinding* binding, const uint8_t* address) {
    EndObject* device = muxDevice(binding);
    return device ? device->functions->multicastDelete(device, address) : error_network_down;
}

} // namespace vireo
