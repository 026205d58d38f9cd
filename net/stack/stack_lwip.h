#pragma once

// What the adapters to lwIP share. Only files named *_lwip.cpp include this: lwIP's macros stay with them.

#include "net/drivers/mux.h"
#include "net/stack/interface.h"
#include "net/stack/network_lock.h"
#include "platform/errors.h"

#include <deque>
#include <memory>

#include "lwip/ip.h"
#include "lwip/netif.h"
#include "lwip/pbuf.h"
#include "lwip/tcp.h"

namespace vireo {

struct Interface {
    char name[interface_name_size] = "";
    EndObject* device = nullptr; // null for lo0
    netif* stack = nullptr;
    netif own{}; // what `stack` points to, but for lo0
    MuxBinding *ipv4 = nullptr, *arp = nullptr, *rarp = nullptr, *ipv6 = nullptr;
    std::deque<Packet*> waiting; // frames that the device had no room for

    // IPv6: whether routers are asked, and for how many seconds the last question has been open.
    bool soliciting = false;
    int unanswered = 0;
    struct {
        int prefix_length = 64;
        bool by_router = false; // made of a router's prefix
        bool announced = true;  // that prefix, since the link came back
    } ipv6_slots[LWIP_IPV6_NUM_ADDRESSES];
};

std::vector<std::unique_ptr<Interface>>& interfaces();
Interface* findInterface(const char* name);
Interface* interfaceOf(const netif* stack);

void addLoopback();                     // start-up only
void restartIpv6(Interface& interface); // after the interface came up

int systemError(err_t error); // lwIP's error as the system's

// ----------------------------------------------------------------------------------------- packets and buffers

// Both take over the packet or buffer, and return null without memory.
Packet* packetOfBuffer(pbuf* buffer);
pbuf* bufferOfPacket(Packet* packet);

// Shows a buffer as a packet for the length of a call.
class PacketView {
public:
    explicit PacketView(pbuf* buffer);
    PacketView(const PacketView&) = delete;
    Packet* operator*() { return &first_; }

private:
    Packet first_; // mostly the only one
    std::vector<Packet> others_;
};

// --------------------------------------------------------------------------------------------------- addresses

sockaddr_in ipv4SocketAddress(const ip_addr_t& address, uint16_t port);
sockaddr_in6 ipv6SocketAddress(const ip_addr_t& address, uint16_t port); // IPv4 ones in their mapped form
ip_addr_t ipv4OfWord(uint32_t address);
ip_addr_t ipv6OfBytes(const uint8_t* address, uint32_t scope);

// -------------------------------------------------------------------------------------- the parts of the stack

err_t sendIpv4(netif* stack, pbuf* packet, const ip4_addr_t* next);
err_t sendIpv6(netif* stack, pbuf* packet, const ip6_addr_t* next);
err_t sendFrame(netif* stack, pbuf* frame);
void sendWaiting(Interface& interface);

bool receiveIpv4(void* interface, int type, Packet* packet, const LinkHeader& header);
bool receiveIpv6(void* interface, int type, Packet* packet, const LinkHeader& header);
bool receiveArp(void* interface, int type, Packet* packet, const LinkHeader& header);
bool receiveRarp(void* interface, int type, Packet* packet, const LinkHeader& header);
void startJudging();

// Called for every packet that is for the card, with its IP header first. The first two may refuse it.
bool admitSegment(const pbuf* packet, int header_length); // TCP: whether there is room for who knocks
bool admitAdvertisement(pbuf* packet, int header_length, netif* input); // ICMPv6: what routers may tell
bool rawSocketsTake(pbuf* packet, int protocol, int header_length);     // true when one did; they get copies

// For who has just received data: what comes in a row is acknowledged together, when the network lock is let go.
void acknowledgeLater(tcp_pcb* connection);

void watchIpv6(); // reports what becomes of addresses
void ipv6Tick();  // once a second

} // namespace vireo
