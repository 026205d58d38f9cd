#pragma once

// What the engine needs of the system around it. The engine owns no sockets, no storage and no values, starts no
// threads, and asks nobody else for memory, time or random bytes.
//
// Hooks are called from whichever task runs the request, several at once. None is called with a lock held, so a hook
// may block.

#include "kits/snmp/protocol.h"

namespace snmp {

class Engine;
struct Packet;

enum class LogLevel { trace, info, error };

class Hooks {
public:
    virtual ~Hooks() = default;

    // Null when there is no memory: only the request that asked fails.
    virtual void* snmpdMemoryAlloc(size_t size) = 0;
    virtual void snmpdMemoryFree(void* block) = 0; // null is allowed

    virtual uint64_t millisecondsSinceStart() = 0;
    uint32_t secondsSinceStart() { return static_cast<uint32_t>(millisecondsSinceStart() / 1000); }
    virtual void randomBytes(uint8_t* bytes, size_t count) = 0;
    virtual void snmpdLog(LogLevel, const char* /*text*/) {}

    // Guards a few lines that touch the engine's tables: between the two calls nothing waits, and no other hook runs.
    // Where one task at a time runs and is never interrupted, nothing is to be done.
    virtual void lock() {}
    virtual void unlock() {}

    // Version 1 and 2c: may this community do what `packet->type` says? 0 admits, anything else drops the message.
    // Called when no more than the type is decoded. The addresses are `addressSize(packet->transport)` bytes.
    virtual int snmpIoCommunityValidate(Packet* packet, const uint8_t* source, const uint8_t* destination) = 0;
    // Version 3: the same for the sender's address, before a request is served and before a report is sent. Asked twice
    // about an encrypted message: first with type 0, then with its own.
    virtual int snmpIoAddressValidate(Packet*, const uint8_t* /*source*/, const uint8_t* /*destination*/) {
        return 0;
    }

    // After the last binding of a SET was set, before its reply is encoded. -1 when the changes did not take effect:
    // they are undone, and the reply carries the error status and index that the hook left in the packet.
    virtual int snmpHookPostSet(Packet*) { return 0; }

    // Sends a reply: the transport and both addresses are those the request came with. The bytes sent, or -1.
    virtual int snmpIoWrite(uint32_t* transport, const uint8_t* data, int length, const uint8_t* destination,
                            uint8_t* local) = 0;

    // A response came in that the community or user check admitted: the receiver of an inform has it.
    virtual void informReply(int32_t /*request_id*/) {}

    // The engine's two tasks. A product that calls `snmpdPktProcess` from tasks of its own needs none of these.
    virtual bool startTask(const char* /*name*/, int /*priority*/, int /*stack*/, void (*)(Engine*), Engine*) {
        return false;
    }
    virtual void snmpIoMain() {}  // receives packets; returns when nothing could be opened
    virtual void snmpIoClose() {} // closes what it opened
    virtual void sleepSeconds(uint32_t) {}
};

// Holds the hooks' lock for a scope.
class Guard {
public:
    explicit Guard(Hooks& hooks) : hooks_(hooks) { hooks_.lock(); }
    ~Guard() { hooks_.unlock(); }
    Guard(const Guard&) = delete;
    Guard& operator=(const Guard&) = delete;

private:
    Hooks& hooks_;
};

// Memory that lives as long as one request: taken in a few large blocks and freed together.
class Arena {
public:
    explicit Arena(Hooks& hooks) : hooks_(hooks) {}
    ~Arena();
    Arena(const Arena&) = delete;
    Arena& operator=(const Arena&) = delete;

    void* allocate(size_t size); // null when there is no memory
    template<class T>
    T* make(size_t count) {
        T* items = static_cast<T*>(allocate(sizeof(T) * count));
        for (size_t i = 0; items && i < count; i++)
            new (items + i) T();
        return items;
    }
    Oid copy(Oid arcs); // empty when there is no memory

private:
    struct Block {
        Block* next;
    };
    Hooks& hooks_;
    Block* blocks_ = nullptr;
    uint8_t* free_ = nullptr;
    size_t left_ = 0;
};

} // namespace snmp
