#pragma once

// SNMP version 3: messages that are authenticated and encrypted by user (RFC 3412, RFC 3414), access by group (RFC
// 3415), and notifications to the targets of the tables (RFC 3413). Making a `Version3` adds it to an engine; the MIBs
// through which managers change the tables are in security_mibs.h.

#include "kits/snmp/notifier.h"

namespace snmp {

// What the agent hears of the tables, so that it can keep them.
class Version3Hooks {
public:
    virtual ~Version3Hooks() = default;
    // A manager changed the table, and the change holds.
    virtual void tableChanged(TableId) {}
    // A user is about to be removed. It is still in its table.
    virtual void SNMP_User_Deinstall(const UserRow&) {}
    // Around each step of a walk through the views' MIB table.
    virtual void viewWalkBegins() {}
    virtual void viewWalkEnds() {}
};

class Version3 final : public SecureMessages {
public:
    Version3(Engine& engine, Version3Hooks& hooks);
    ~Version3() override;

    Engine& engine;
    Version3Hooks& hooks;
    SecurityTables tables;                                              // the views are the engine's
    std::atomic<int32_t> user_lock = 0, view_lock = 0, target_lock = 0; // the MIBs' spin locks

    // Before the first packet. The engine's time counts from its start, `boots` its starts.
    void setEngineId(Bytes id, uint32_t boots);
    Bytes engineId() const { return engine_id_.get(); }
    uint32_t engineBoots() const { return boots_; }
    uint32_t engineTime() const;

    // DES is there from the start. False when there are four already.
    bool registerPrivacy(const Privacy& privacy);
    const Privacy* privacy(uint8_t protocol) const; // null when it is not registered
    const Privacy* privacy(Oid name) const;

    bool addContext(const char* name); // false when there are eight already
    std::span<const Name> contexts() const { return {contexts_, context_count_}; }

    // Derives the user's keys for this engine, by the protocols that are set in the row, and keeps what informs need.
    // False, with the row unchanged, when a pass phrase that a protocol needs is shorter than 8 characters.
    bool setPassPhrases(UserRow* user, Bytes auth_pass_phrase, Bytes priv_pass_phrase) const;

    // Removes a user as a manager's SET does, the hook included. False when there is none of this name.
    bool removeUser(Bytes name);

    // Sends the bindings (the first two are sysUpTime.0 and snmpTrapOID.0) to every target of a row of the notify table
    // that may see them. Each message is given to `complete`: at once, or, for an inform whose receiver must be asked
    // something first, when that has answered. What cannot be sent is given to `failed`, with a log entry. -1 when
    // there is no such row or the list is not complete.
    int snmpd_notify(const char* notify_name, const char* context, const BindingList& list,
                     NotifyRoutine complete, NotifyRoutine failed);

    // Whether the sender may have this access, and through which views.
    bool findAccess(const Packet& packet, AccessRow* access) const;
    // The keys of a user of this engine. False when there is none.
    bool ownState(Bytes user, SecurityState* state) const;
    bool authentic(const SecurityState& state, const SecureMessage& message) const;
    // Decrypts the message where it must, and reads its context and the kind of its PDU. False when it is damaged.
    bool open(Request& request, const SecurityState& state, SecureMessage& message);

    // For the engine.
    void receive(Request& request, Bytes datagram) override;
    bool write(Writer& out, const Packet& packet) override;
    void setDone(Packet& packet) override;
    void secondPassed() override { notifier_.secondPassed(); }

private:
    bool admit(Request& request, SecureMessage& message);
    void serve(Request& request, SecureMessage& message);
    bool encrypt(Writer& out, const SecurityState& state, uint8_t* parameters);

    EngineId engine_id_;
    uint32_t boots_ = 1;
    const Privacy* privacies_[4] = {};
    Name contexts_[8];
    size_t context_count_ = 0;
    std::atomic<uint64_t> salt_;
    Notifier notifier_;
};

} // namespace snmp
