#pragma once

// The DHCP client of RFC 2131 as a state machine. It knows neither tasks nor devices: it is told of messages
// and of time, says when it wants to be woken, and asks its host for everything else. One lease, one machine.

#include "net/ipconfig/dhcp_message.h"

#include <cstdint>
#include <optional>

namespace vireo {

struct DhcpLease {
    DhcpMessage parameters;
    int64_t start = 0;                   // seconds, on the host's clock
    uint32_t length = 0, t1 = 0, t2 = 0; // seconds; not used when it is endless
    bool endless = false, bootp = false;

    int64_t renewAt() const { return start + t1; }
    int64_t rebindAt() const { return start + t2; }
    int64_t endAt() const { return start + length; }
};

class DhcpHost {
public:
    virtual ~DhcpHost() = default;
    virtual int64_t now() = 0; // seconds
    virtual uint32_t random() = 0;
    virtual const uint8_t* mac() = 0;
    virtual bool send(const std::vector<uint8_t>& message, uint32_t source, uint32_t destination) = 0;
    virtual bool addressInUse(uint32_t address) = 0; // asks the network; takes half a second

    virtual uint32_t wantedAddress() = 0; // that servers are asked for; 0: any
    virtual void addOptions(DhcpWriter& message, const DhcpLease* lease) = 0;
    virtual void addIdentity(DhcpWriter& message) = 0; // by which servers find the lease again
    virtual int64_t timeToCollectOffers() = 0;
    virtual bool preferOffer(const DhcpMessage* best, const DhcpMessage& offer) = 0;
    virtual bool acceptsBootp() = 0;
    virtual uint32_t configServer() = 0; // whose word counts against a lease

    virtual bool takeLease(const DhcpLease& lease) = 0; // puts it into force
    virtual void loseAddress() = 0;
    virtual bool keepOldAddress() = 0; // no server answers: true when the stored address is used for now

    virtual void warn(uint32_t status, uint32_t address = 0) = 0;
    virtual void clear(uint32_t status) = 0;
    virtual void report(const char* event) = 0; // for people
};

class DhcpClient {
public:
    explicit DhcpClient(DhcpHost& host) : host_(host) {}

    void start();
    void onMessage(std::span<const uint8_t> bytes); // the DHCP part of a datagram
    void onTime();                                  // call it when `wakeAt` has come
    int64_t wakeAt() const { return wake_at_; }     // seconds; `never` without a wish

    void verify();           // asks the server to confirm the lease, with the options as they are now
    void release(bool tell); // gives the lease up, and says so to the server
    bool bound() const {
        return state_ == State::bound || state_ == State::renewing || state_ == State::rebinding ||
               state_ == State::verifying;
    }
    const std::optional<DhcpLease>& lease() const { return lease_; }

    static constexpr int64_t never = INT64_MAX;

private:
    enum class State {
        stopped,
        waiting_to_discover,
        discovering,
        selecting,
        requesting,
        bound,
        renewing,
        rebinding,
        verifying
    };

    void begin();
    void beginAfterLoss();
    void sendDiscover(bool new_exchange);
    bool sendRequest();
    void sendDecline(const DhcpMessage& answer, bool in_use);
    void retransmitLater();
    DhcpMessage header(bool new_transaction);

    void onOffer(const DhcpMessage& message);
    void endOfSelection();
    void onAnswerToRequest(const DhcpMessage& message);
    void onAnswerToRenewal(const DhcpMessage& message);
    void onForceRenew(const DhcpMessage& message);
    void onAnswerToVerification(const DhcpMessage& message);
    void requestTimedOut();
    void onLeaseTime();
    void renewalTimedOut();
    void verificationTimedOut();

    bool checkAndTake(const DhcpMessage& answer, int64_t start);
    bool adopt(const DhcpMessage& answer, int64_t start);
    void enterBound();
    void startRenewal(State state, int64_t until);
    bool isFromOurServer(const DhcpMessage& message);

    DhcpHost& host_;
    State state_ = State::stopped;
    int64_t wake_at_ = never;
    uint32_t transaction_ = 0;
    int64_t exchange_start_ = 0;
    int wait_ = 0, count_ = 0;
    int naks_in_a_row_ = 0;
    uint32_t declined_ = 0; // somebody has it: many a server would give it again to who asks for it
    int64_t last_force_renew_ = -1;
    std::optional<DhcpMessage> offer_;
    std::optional<DhcpLease> lease_;
};

} // namespace vireo
