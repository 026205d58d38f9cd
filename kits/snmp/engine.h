#pragma once

// The SNMP engine: decodes a datagram, walks the MIB tree, runs the phases of the request through the agent's routines,
// and encodes the reply. Version 1 and 2c are built in. Version 3 is added by making a `Version3` (version3.h); a
// program that makes none does not link it.
//
// Any number of tasks may use one engine at once, and a routine may block for as long as it needs: no lock is held
// while a routine or hook runs. tests/snmp_toy is a small agent around it.

#include "kits/snmp/counters.h"
#include "kits/snmp/packet.h"
#include "kits/snmp/tree.h"
#include "kits/snmp/view.h"

namespace snmp {

class Request;
class Writer;

// What version 3 adds. See version3.h.
class SecureMessages {
public:
    virtual ~SecureMessages() = default;
    virtual void receive(Request& request, Bytes message) = 0;
    virtual bool write(Writer& out, const Packet& packet) = 0; // the message around a PDU that `out` has
    virtual void setDone(Packet& packet) = 0;                  // its tables were changed, and the change holds
    virtual void secondPassed() = 0;
};

class Engine {
public:
    explicit Engine(Hooks& hooks) : hooks(hooks), tree(hooks), views(hooks) {}

    Hooks& hooks;
    Tree tree; // build it before the first packet
    Counters counters;
    ViewTable views; // while there are none, communities see everything
    SecureMessages* version3 = nullptr;

    // Starts the tasks "tSnmpd", which runs `snmpdMain`, and "tSnmpTmr" through the hooks, and returns at once.
    void snmpdInit(int = 0, int = 0, int = 0, int = 0);
    void snmpdMain();     // receives packets; returns when the agent could open nothing
    void snmpdShutdown(); // closes what the agent opened; also for the moment when "tSnmpd" is deleted

    // Before the first packet: the routine that frees a packet's private block, called once for each packet on every
    // path. The other places are kept free.
    void snmpdInitFinish(void (*release)(Packet*), int = 0, int = 0, int = 0, int = 0) {
        release_packet = release;
    }

    // Runs one datagram to its end in the calling task, with at most one reply. The addresses have
    // `addressSize(*transport)` bytes. Nothing is kept of the arguments. What is no message, or not admitted, is
    // counted and dropped.
    void snmpdPktProcess(int length, const uint8_t* packet, const uint8_t* source, uint8_t* local,
                         uint32_t* transport);

    // Encodes a packet of any version with its bindings. The length, or -1 when it does not fit or (version 3) cannot
    // be secured as it asks.
    int snmpd_encode(const Packet* packet, uint8_t* buffer, int size);

    // Adds a subtree to a numbered view: type 1 includes, 2 excludes. -1, with a log entry and no change, when there is
    // no room for it.
    int snmpdViewEntrySet(const uint32_t* arcs, int count, int view, const uint8_t* mask, int mask_length,
                          int type);

    void (*release_packet)(Packet*) = nullptr;
};

// Frees the octets or arcs that a routine gave, and forgets the value.
void releaseValue(Hooks& hooks, Value& value);

} // namespace snmp
