#pragma once

// The transport proxy: the printer's way into the network. The printer has no port of its own; it asks the card for sockets, and
// the proxy moves data between them and the printer's channels. One task does it, in turns: each endpoint that is ready moves one
// piece.
//
// The printer hears which transports there are (IPv4 and IPv6 come and go), and says which of them it uses.

#include "datastore/waiter.h"
#include "proxy/command_endpoint.h"
#include "proxy/questions.h"

#include <map>
#include <memory>
#include <vector>

namespace vireo {

int xip2TaskStart(); // 0, or -1

class Xip2DataManager {
public:
    static constexpr int largest_piece = 16 * 1024;

    Xip2DataManager();
    [[noreturn]] void ServiceLoop();

    // ----------------------------------------------------------------------------------------- for the endpoints

    BufferManager inbound{BufferManager::inbound}, outbound{BufferManager::outbound};

    Xip2Endpoint* find(uint32_t id) const; // null: there is none
    bool hasRoom() const { return endpoints_.size() < most_endpoints; }
    void add(std::unique_ptr<Xip2Endpoint> endpoint);
    uint32_t nextNumber() { return ++last_number_; } // of endpoints and callers
    void send(const XipMessage& message);            // to the printer, in order
    int ask(XipMessage& question);                   // 0 or an error with the answer in place, or `reply_later`
    void newStateAnswered(const XipMessage& message);
    char* piece() { return piece_; } // `largest_piece` bytes for whoever moves data now

    bool isActive(uint8_t bit) const { return active_ & bit; } // the printer uses that transport
    bool carriesStreams() const { return level_ != 0; }
    bool hasOldPrinter() const;
    void noteJob(uint32_t job) { last_job_ = job; }

    bool isOwn(const XipAddress& address) const; // the card's, or the loopback's
    void setOwnHost(XipAddress* address) const;
    bool isReserved(uint16_t port, uint32_t protocol) const;
    bool isClosed(uint16_t port) const;
    bool hasListener(uint16_t port) const;                               // of the printer's
    bool publishPort(uint16_t port, uint16_t at_loopback, bool is_ipv6); // false: it is published already
    void forgetPort(uint16_t port);

private:
    static constexpr int transports = 5;
    static constexpr size_t most_endpoints = 200;

    void followLink();
    void openControl();
    void closeControl();
    void onChange(const Notification& change);
    void followIpv4();
    void followIpv6();
    void followIpx();
    void setTransports(uint8_t bits, bool up);
    void terminateEndpoints(uint8_t bits);
    void newState();
    void sendNewStates();
    void sweep();
    int socketQuestion(XipMessage& message);
    void sendAnswers();
    [[noreturn]] void shutDown();

    Waiter waiter_;
    Questions questions_;
    std::map<uint32_t, std::unique_ptr<Xip2Endpoint>> endpoints_;
    std::unique_ptr<Xip2CommandEndpoint> control_;
    uint32_t last_number_ = 0, last_job_ = 0;
    uint32_t level_ = 0;               // of the printer
    uint8_t active_ = 0, offered_ = 0; // transports
    bool ipv6_changed_ = false;        // the printer hears that the addresses are others
    int unanswered_[transports] = {};  // times that each was withdrawn
    std::vector<XipMessage> new_states_;
    uint64_t ipv4_up_at_ = 0; // 0: it does not come up just now
    char piece_[largest_piece];
};

std::string loopbackHost(bool is_ipv6); // the bytes of the address

} // namespace vireo
