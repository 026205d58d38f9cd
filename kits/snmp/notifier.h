#pragma once

// Notifications by the tables of version 3 (RFC 3413). An inform is secured with keys of its receiver's engine: the
// receiver is asked for its engine first, and for that engine's time when the inform is authenticated. What it answers
// is remembered for an hour.

#include "kits/snmp/notification.h"
#include "kits/snmp/security_tables.h"

namespace snmp {

class Version3;
struct SecureMessage;

// The keys of one message.
struct SecurityState {
    uint8_t auth_protocol = auth_none, priv_protocol = priv_none;
    Octets<longest_key> auth_key;
    Octets<priv_key_size> priv_key;
    uint32_t boots = 0, time = 0; // of the engine that they belong to
};

// Encodes the packet with `snmpd_encode` and sends it to a target address, whose form the domain tells. An inform is
// recognised by `packet->type`, and acknowledged under `packet->request_id`. Other types than informs and traps are the
// engine's own questions to the receiver: they are sent once, and nobody waits for them.
using NotifyRoutine = void (*)(Packet* packet, Bytes address, Oid domain);

struct NotifyRoutines {
    NotifyRoutine complete = nullptr;
    NotifyRoutine failed = nullptr; // may be null
};

class Notifier {
public:
    explicit Notifier(Version3& version3);
    ~Notifier();

    // See Version3::snmpd_notify.
    int notify(Bytes notify_name, Bytes context, const BindingList& list, NotifyRoutines routines);

    // For Version3: an answer to a message of ours, the keys for a receiver's engine, and the passing of time.
    void receiveAnswer(Request& request, SecureMessage& message);
    bool remoteState(Bytes engine_id, Bytes user, SecurityState* state) const;
    void secondPassed();

private:
    struct RemoteEngine {
        uint8_t domain = 0; // 0: the place is free
        Octets<18> address;
        EngineId id;
        bool synchronized = false;    // boots and time came in an authentic message
        uint32_t boots = 0, time = 0; // its time at our time `read`
        uint32_t read = 0, used = 0;
    };
    struct Sent {
        int32_t message_id = 0;
        uint8_t level = 0; // 0: the place is free
        EngineId engine_id;
    };
    struct Inform; // one that waits for its receiver's answer

    bool mayReceive(const TargetParametersRow& parameters, Bytes context, const BindingList& list) const;
    bool passesFilter(const TargetParametersRow& parameters, const BindingList& list) const;
    void sendTo(const TargetAddressRow& target, const TargetParametersRow& parameters, uint8_t type,
                Bytes context, const BindingList& list, NotifyRoutines routines);

    void advance(Inform* inform); // to its next question, or on its way
    void ask(Inform* inform, const RemoteEngine* remote);
    void send(Inform* inform, const RemoteEngine& remote);
    void learn(SecureMessage& message, Inform* inform);
    void giveUp(Inform* inform, const char* reason);
    void destroy(Inform* inform);
    template<class Wanted>
    Inform* take(Wanted wanted); // out of those that wait; null when there is none

    bool findAt(const TargetAddressRow& target, RemoteEngine* remote);
    void keep(const RemoteEngine& remote);
    void forget(Bytes engine_id);

    Version3& version3_;
    Engine& engine_;
    Hooks& hooks_;
    std::atomic<int32_t> next_id_;
    // Under the hooks' lock:
    RemoteEngine remotes_[8];
    Inform* waiting_ = nullptr;
    size_t waiting_count_ = 0;
    Sent sent_[16];
    size_t next_sent_ = 0;
};

} // namespace snmp
