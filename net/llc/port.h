#pragma once

// The network port as Logical Link Control sees it: which frames are for whom, the answers that every station owes, and frames on
// their way out. Everything here runs with the network lock held.

#include "net/drivers/mux.h"
#include "net/llc/llc.h"

#include <deque>
#include <memory>
#include <string>
#include <vector>

namespace vireo {

// One socket's place in the protocol. Those that the socket has left stay until their connection has ended.
class LlcEndpoint {
public:
    virtual ~LlcEndpoint() = default;
    virtual bool isStream() const = 0;
    virtual void onDatagram(const LlcFrame&) {}
    virtual LlcConnection* connection() { return nullptr; } // one that has a peer
    virtual LlcConnection* onCall() { return nullptr; }     // a new one for a caller; null refuses him
    virtual void maySend() {}
    virtual bool isOver() const = 0; // nobody needs it any more

    LlcAddress own;
    bool is_bound = false; // stands for its SAP; connections that came in do not
    bool listens = false;
};

class LlcPort final : public LlcLink {
public:
    static LlcPort* only(); // null before the start

    explicit LlcPort(EndObject* device) : device_(device) {}
    bool bind();
    const uint8_t* station() const { return device_->address; }
    std::string name() const { return device_->name + std::to_string(device_->unit); }
    int mtu() const { return int(device_->mib.mtu); }

    void add(std::shared_ptr<LlcEndpoint> endpoint) { endpoints_.push_back(std::move(endpoint)); }
    bool isTaken(const LlcAddress& address, bool stream) const;
    void onTime(int milliseconds);

    void enable(bool on) { enabled_ = on; }
    bool enabled() const { return enabled_; }
    void takeNewStation(); // while it is not enabled

    LlcParameters parameters_;
    LlcStatistics statistics{};
    bool strict = false;

    // LlcLink
    const LlcParameters& parameters() const override { return parameters_; }
    bool isStrict() const override { return strict; }
    int send(const LlcFrame& frame) override;
    void countBadFrame() override { ++statistics.bad_frames; }

private:
    static bool receive(void* port, int type, Packet* packet, const LinkHeader& header);
    void take(const LlcFrame& frame);
    void takeUnconnected(const LlcFrame& frame);
    void takeForConnection(const LlcFrame& frame);
    void takeCall(const LlcFrame& frame);
    bool isActive(uint8_t sap) const;
    void answer(uint8_t kind, const LlcFrame& to, std::span<const uint8_t> data = {});
    void count(const LlcFrame& frame, bool sent);
    void pump();
    void forgetEnded();

    EndObject* device_;
    MuxBinding* binding_ = nullptr;
    bool enabled_ = false;
    std::deque<Packet*> queue_;
    std::vector<std::shared_ptr<LlcEndpoint>> endpoints_;
};

} // namespace vireo
