#pragma once

// Devices for those who talk on the link before the port has an address, past the stack: the automatic ways to an IPv4
// configuration. A capture device gives each frame that comes in and passes its filter, and some also send what they are
// given:
//
//     const int frames = open("/bpf/arp0", open_read_write);
//     ioctl(frames, capture_filter, &filter);
//     ioctl(frames, capture_attach, "qvmac1");
//     ... select ...
//     uint8_t record[4096];
//     const int length = read(frames, record, sizeof record);
//     const CapturedFrame frame(record, length);
//
// "/dev/rarp" asks a server for the port's address by RARP.

#include "net/sockets/socket_address.h"
#include "platform/device.h"

#include <functional>

namespace vireo {

struct Packet;

// What stands in front of each frame that `read` gives; `read` gives one at a time and waits for it. The IP header (or the ARP
// packet) begins at offset 44.
struct CaptureHeader {
    uint32_t seconds, microseconds; // since the start of the card
    uint32_t captured, length;      // bytes of the frame that are here, and that it had
    uint16_t header_length, link_header_length;
    uint16_t type; // the EtherType
    uint16_t reserved;
};
inline constexpr int capture_header_size = 30, captured_packet = 44;

// The parts of a record, for its reader. Without a whole link header there is no packet.
struct CapturedFrame {
    uint16_t type = 0;
    const uint8_t* packet = nullptr; // behind the link header
    int length = 0;
    CapturedFrame(const uint8_t* record, int record_length);
};

// Says how many bytes of a frame to keep; 0 rejects it. It is called in the network task and must not wait.
using CaptureFilter = std::function<int(const uint8_t* frame, int length)>;

// Requests of all capture devices: 0 or -1. Without a filter every frame passes.
inline constexpr int capture_attach = int(0x8020426C);    // const char*: the interface, as in "qvmac1"
inline constexpr int capture_detach = 0x2000426D;         //
inline constexpr int capture_filter = int(0x80084267);    // const CaptureFilter*, which is copied
inline constexpr int capture_immediate = int(0x80044270); // frames are always delivered at once: nothing to do
inline constexpr int capture_flush = 0x20004272;          // forgets what has not been read

// ------------------------------------------------------------------------------------------------------- sending

// What is written to the devices below: one request at a time, and the length of its frame as the length of the write. 0 or -1;
// a frame that the firewall refuses is dropped, and the answer is 0.
struct CaptureSend { // "/bpf/bootp": an IP datagram to everybody; the ARP devices: an ARP packet
    const char* interface_name;
    const void* frame;
};
struct DhcpCaptureSend { // "/bpf/dhcpc": an IP datagram
    const char* interface_name;
    const sockaddr* destination;
    const void* frame;
    bool is_broadcast;
};

// Requests of "/bpf/bootp"
struct BroadcastQuestion {
    uint32_t address;
    const char* interface_name;
};
struct IpHeaderFields {
    uint8_t* header; // gets 20 bytes
    int total_length;
    uint16_t identification;
    uint8_t time_to_live, protocol;
    uint32_t source, destination;
};
struct IpHeaderQuestion {
    const uint8_t* packet;
    int length;
    uint8_t protocol;
};
inline constexpr int bootp_verify_ip_header = int(0xC0044301); // IpHeaderQuestion: 0 for a right header, or -1
inline constexpr int bootp_is_broadcast = int(0xC0044302); // BroadcastQuestion: 1, 0, or -1 without interface
inline constexpr int bootp_build_ip_header = int(0xC0044303); // IpHeaderFields: 0

// ---------------------------------------------------------------------------------------------------------- RARP

// Writing the interface's name (at most 8 bytes with its end) asks everybody on the link. What is read then:
struct RarpAnswer {
    uint32_t address, server;
};

// -------------------------------------------------------------------------------------- creating, for the start-up

inline constexpr int bpfBufSize = 4096; // bytes that a unit keeps for its reader, as the default

int bpfDrv(); // the driver behind the capture devices: 0. The first device installs it too

// Null when there is no memory. `units` is how many can be open at once.
VxwDevice* vxwCreateBpfDevice(const char* name, int units, int buffer_size);
VxwDevice* vxwCreateBootpBpfDevice(const char* name);
VxwDevice* vxwCreateDhcpBpfDevice(const char* name);
VxwDevice* vxwCreateArpBpfDevice(const char* name);
VxwDevice* vxwCreateRarpDevice(const char* name); // null stands for "/dev/rarp"
void vxwDeleteBpfDevice(VxwDevice* device);       // null is fine
inline constexpr auto vxwDeleteBootpBpfDevice = vxwDeleteBpfDevice, vxwDeleteDhcpBpfDevice = vxwDeleteBpfDevice,
                      vxwDeleteArpBpfDevice = vxwDeleteBpfDevice;
void vxwDeleteRarpDevice(VxwDevice* device);

// Where the stack hands a RARP packet that came in, without its link header. Frees it.
void tcpRevarpRcv(Packet* packet);

} // namespace vireo
