#pragma once

// The card's network interfaces as the stack knows them: the Ethernet port and "lo0". An interface is called by
// its device's name and unit, as in "qvmac1". Functions that set something return 0 or an error number:
// error_no_entry for a name that no interface has.

#include "net/drivers/end.h"
#include "net/sockets/socket_address.h"

#include <vector>

namespace vireo {

inline constexpr int interface_name_size = 16;

// What the request for an interface's record copies out.
struct InterfaceRecord {
    char name[interface_name_size] = ""; // with its unit
    int32_t unit = 0;
    uint32_t index = 0;
    uint32_t type = 0;  // as in MIB-II
    uint32_t flags = 0; // as the device's (net/drivers/end.h)
    uint32_t mtu = 0;
    uint32_t address_length = 0;
    uint8_t address[8] = {}; // the station address
    uint32_t spare[57] = {};
};
static_assert(sizeof(InterfaceRecord) == 276);

// Make an interface for an Ethernet device, without an address and not up. 0 or an error number; the second of
// the two finds the interface there.
int ipAttach(int unit, const char* device);
int ip6Attach(int unit, const char* device);

bool interfaceFind(const char* name, InterfaceRecord* record); // false when there is none
std::vector<InterfaceRecord> interfaceList();
void ifShow();                                  // prints them, with their addresses and counters
EndObject* interfaceDevice(const char* name);   // null when there is none, or none below it
uint32_t interfaceIndex(const char* name);      // 0 when there is none
bool interfaceName(uint32_t index, char* name); // `interface_name_size` bytes
int interfaceAddFlags(const char* name, uint32_t flags);
int interfaceSetFlags(const char* name, uint32_t flags); // end_up counts: without it nothing is sent or taken
int interfaceReadAddress(const char* name);              // asks the driver for its station address again

// For drivers: whether frames get through. When they do again, the stack tells its neighbours and routers that
// it is back.
void interfaceLinkChanged(EndObject* device, bool up);

// -------------------------------------------------------------------------------------------------------- IPv4

struct Ipv4Settings {
    uint32_t address = any_ipv4; // none
    uint32_t mask = 0;
    uint32_t gateway = any_ipv4; // none
};
bool ipv4Settings(const char* name, Ipv4Settings* settings);
int ipv4Configure(const char* name, const Ipv4Settings& settings);
bool in_broadcast(uint32_t address, const char* name);
bool in_localaddr(uint32_t address); // counts as local for the size of TCP segments
void arpFlush();

// One way out is kept: a route to 0.0.0.0 sets the gateway, others are refused.
int ipRouteCreate(uint32_t destination, uint32_t mask, uint32_t gateway);
int ipRouteDelete(uint32_t destination, uint32_t mask);

// -------------------------------------------------------------------------------------------------------- IPv6

inline constexpr int32_t for_ever = -1;
inline constexpr uint32_t ipv6_tentative = 0x02, ipv6_duplicated = 0x04, ipv6_deprecated = 0x10,
                          ipv6_autoconfigured = 0x40, ipv6_not_announced = 0x80; // since the link came back

struct Ipv6Address {
    uint8_t address[16] = {};
    int prefix_length = 64;
    uint32_t flags = 0;
    int32_t valid = for_ever, preferred = for_ever; // seconds left
};
struct Ipv6Router {
    uint8_t address[16] = {};
    int32_t lifetime = 0; // seconds left
};
struct Ipv6Prefix {
    uint8_t prefix[16] = {};
    int length = 64;
    int32_t valid = 0; // seconds left
};

std::vector<Ipv6Address> ipv6Addresses(const char* name);
std::vector<Ipv6Router> ipv6Routers(const char* name);
std::vector<Ipv6Prefix> ipv6Prefixes(const char* name);

// A new address is probed for duplicates first, as is one that another host had. Fails with error_no_buffers when the
// interface has no room for it.
int ipv6Add(const char* name, const Ipv6Address& address);
int ipv6Remove(const char* name, const uint8_t* address);
int ipv6StartLinkLocal(const char* name);

// Whether routers may configure addresses, and asking them to: three times at most, until one answers.
void ipv6AcceptAdvertisements(bool accept);
int ipv6Solicit(const char* name, bool start);

// ------------------------------------------------------------------------ beside the stack, without an address

// Sends a whole frame as it is, or a packet with its link header still to come. Both free the packet. 0 or an
// error number.
int ipTxStartup(const char* name, Packet* frame);
int interfaceOutput(const char* name, Packet* packet, const sockaddr* destination); // finds the station address
int dhcpcArpSend(const char* name, const void* arp_packet, int length);             // to everybody

} // namespace vireo
