#pragma once

// The mux stands between the Ethernet drivers and everything that speaks on the wire: it loads the drivers,
// gives each received frame to the protocol that asked for its type, and passes frames on to the driver.

#include "net/drivers/end.h"

namespace vireo {

// ----------------------------------------------------------------------------------------------------- devices

// Called twice: first with an empty string, into which it writes the device's name (and returns null), then
// with "UNIT:INIT_STRING" to make the device. Null when it can't.
using EndLoad = EndObject* (*)(char* init_string, void* board);
inline constexpr int longest_init_string = 256;

// The device, or null when the driver made none or one of that name and unit exists.
EndObject* muxDevLoad(int unit, EndLoad load, const char* init_string, bool loan, void* board);
int muxDevStart(EndObject* device);  // 0 or -1
int muxDevUnload(EndObject* device); // tells the protocols to let go, then unloads the driver: 0 or -1

EndObject* endFindByName(const char* name, int unit); // null when there is none

// Tells every protocol that a device that was busy takes frames again. For drivers: in the network task,
// without the transmit semaphore.
void muxTxRestart(EndObject* device);

// --------------------------------------------------------------------------------------------------- protocols

struct MuxBinding;

// Types that a protocol can ask for, besides an EtherType or a SAP (which both reach SNAP and plain frames
// alike)
inline constexpr int mux_leftover = 0x100;    // what no other protocol took
inline constexpr int mux_every_frame = 0x101; // everything, before the others; it can only look

// Gets the frame with its link header still in front. True when it took the packet: it is then the protocol's.
using MuxReceive = bool (*)(void* argument, int type, Packet* packet, const LinkHeader& header);

struct MuxProtocol {
    const char* name = "";
    int type = 0;
    MuxReceive receive = nullptr;               // in the network task
    void (*shutdown)(void* argument) = nullptr; // the device goes: the binding is gone after it
    void (*restart)(void* argument) = nullptr;  // the device takes frames again
    void (*error)(void* argument, int error) = nullptr;
    void* argument = nullptr;
};

// Null when there is no such device, or when another protocol has the same type (except for the two special
// ones).
MuxBinding* muxBind(const char* device, int unit, const MuxProtocol& protocol);
int muxUnbind(MuxBinding* binding, int type, MuxReceive receive); // 0, or -1 for a binding that does not exist
bool muxTypeInUse(EndObject* device, int type);
EndObject* muxDevice(MuxBinding* binding);

// Sends a whole frame. 0; `end_busy`: the packet stays the caller's until `restart` is called; any other error:
// it is lost.
int muxSend(MuxBinding* binding, Packet* packet);
int muxIoctl(MuxBinding* binding, int request, intptr_t argument);

// Both return the packet with its link header in front; null without memory, and the packet is freed. The
// source is the device's own address when none is given.
Packet* muxAddressForm(MuxBinding* binding, Packet* packet, const uint8_t* source,
                       const LinkAddress& destination);
Packet* muxLinkHeaderCreate(MuxBinding* binding, Packet* packet, uint16_t type); // to everybody on the link

int muxMCastAddrAdd(MuxBinding* binding, const uint8_t* address);
int muxMCastAddrDel(MuxBinding* binding, const uint8_t* address);

void muxLibInit(); // start-up only

} // namespace vireo
