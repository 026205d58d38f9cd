#include "net/capture/capture.h"
#include "net/drivers/mux.h"
#include "net/stack/hooks.h"
#include "net/stack/interface.h"
#include "platform/bytes.h"
#include "platform/errors.h"

#include <cstdio>
#include <cstring>
#include <utility>

namespace vireo {

namespace {

constexpr int operation_request = 3, operation_reply = 4;
constexpr uint16_t hardware_ethernet = 1, protocol_ip = 0x0800, protocol_trailers = 0x1000,
                   ether_type_rarp = 0x8035;
constexpr int interface_name_room = 8;

// The packet as it is on Ethernet, where it has 28 bytes.
enum Offset {
    hardware_type = 0,
    protocol_type = 2,
    hardware_length = 4,
    protocol_length = 5,
    operation = 6,
    sender_station = 8,
    sender_address = 14,
    target_station = 18,
    target_address = 24,
    packet_size = 28
};

struct vxwRarpContext final : VxwDeviceContext {
    char interface_name[interface_name_room] = "";
    bool has_reply = false;
    uint8_t reply[packet_size] = {};
    using VxwDeviceContext::VxwDeviceContext;
};

// One task at a time asks for the port's address. Nothing here waits, so the network task that brings a reply never meets a
// half-done change.
class vxwRarpDevice final : public VxwDevice {
public:
    using VxwDevice::VxwDevice;
    ~vxwRarpDevice() override;

    VxwDeviceContext* open(const char*, int, int) override {
        return context_ ? nullptr : context_ = new vxwRarpContext(this);
    }

    int close(VxwDeviceContext* context) override {
        if (context != context_) return -1;
        delete std::exchange(context_, nullptr);
        return 0;
    }

    int read(VxwDeviceContext* context, void* buffer, int length) override;
    int write(VxwDeviceContext* context, const void* buffer, int length) override;
    int ioctl(VxwDeviceContext* context, int command, intptr_t argument) override;
    void rarpRcv(const Packet* packet);

private:
    vxwRarpContext* context_ = nullptr;
};

vxwRarpDevice* rarpDevice = nullptr; // the first of them gets what comes in

vxwRarpDevice::~vxwRarpDevice() {
    if (rarpDevice == this) rarpDevice = nullptr;
    delete context_;
}

int vxwRarpDevice::write(VxwDeviceContext*, const void* buffer, int length) {
    const auto* name = static_cast<const char*>(buffer);
    if (!context_ || length <= 0 || length > interface_name_room ||
        !std::memchr(name, 0, static_cast<size_t>(length)))
        return -1;
    EndObject* port = interfaceDevice(name);
    if (!port) return -1;
    std::snprintf(context_->interface_name, interface_name_room, "%s", name);

    uint8_t request[packet_size] = {};
    storeBig16(request + hardware_type, hardware_ethernet);
    storeBig16(request + protocol_type, protocol_ip);
    request[hardware_length] = mac_length;
    request[protocol_length] = 4;
    storeBig16(request + operation, operation_request);
    std::memcpy(request + sender_station, port->address, mac_length);
    std::memcpy(request + target_station, port->address, mac_length);

    Packet* packet = packetFrom(request, packet_size);
    if (packet)
        packet = endEtherAddressForm(
            packet, port->address, {.address = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, .type = ether_type_rarp});
    return packet && ipTxStartup(name, packet) == 0 ? 0 : -1;
}

void vxwRarpDevice::rarpRcv(const Packet* packet) {
    uint8_t reply[packet_size];
    if (!context_ || packetCopyOut(packet, 0, reply, packet_size) < packet_size) return;
    const uint16_t protocol = loadBig16(reply + protocol_type);
    const bool is_ours = loadBig16(reply + hardware_type) == hardware_ethernet &&
                         (protocol == protocol_ip || protocol == protocol_trailers) &&
                         reply[hardware_length] == mac_length && reply[protocol_length] == 4;
    const EndObject* port = interfaceDevice(context_->interface_name);
    if (!is_ours || !port || packet->device != port ||
        std::memcmp(reply + target_station, port->address, mac_length) != 0)
        return;
    std::memcpy(context_->reply, reply, packet_size);
    context_->has_reply = true;
    wakeupReader(context_);
}

int vxwRarpDevice::read(VxwDeviceContext*, void* buffer, int length) {
    if (!context_ || length < static_cast<int>(sizeof(RarpAnswer)) ||
        !std::exchange(context_->has_reply, false))
        return -1;
    const uint8_t* reply = context_->reply;
    const RarpAnswer answer{loadLittle32(reply + target_address), loadLittle32(reply + sender_address)};
    if (loadBig16(reply + operation) != operation_reply || answer.address == 0) return -1;
    std::memcpy(buffer, &answer, sizeof answer);
    return sizeof answer;
}

int vxwRarpDevice::ioctl(VxwDeviceContext* context, int command, intptr_t argument) {
    if (command == fio_unselect) return handleUnselect(context, *reinterpret_cast<const SelectNode*>(argument));
    if (command != fio_select) return -1;
    const int result = handleSelect(context, *reinterpret_cast<const SelectNode*>(argument));
    if (context_ && context_->has_reply) wakeupReader(context);
    return result;
}

} // namespace

VxwDevice* vxwCreateRarpDevice(const char* name) {
    auto* device = new vxwRarpDevice(name ? name : "/dev/rarp");
    if (!rarpDevice) rarpDevice = device;
    setRarpHook(tcpRevarpRcv);
    return device;
}

void vxwDeleteRarpDevice(VxwDevice* device) {
    delete device;
}

void tcpRevarpRcv(Packet* packet) {
    if (rarpDevice) rarpDevice->rarpRcv(packet);
    m_freem(packet);
}

} // namespace vireo
