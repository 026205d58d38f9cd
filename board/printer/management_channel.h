#pragma once

// Carries the printer's management language: lends the card buffers for its requests, and answers them from the
// object tree, each once and in order.

#include "board/printer/link.h"
#include "board/printer/objects.h"

namespace printer {

class ManagementChannel {
public:
    ManagementChannel(Link& link, ObjectTree& objects) : link_(link), objects_(objects) {}

    void lendBuffers(uint32_t size, uint16_t protocol_level);
    void setProtocolLevel(uint16_t level) { protocol_level_ = level; }
    void sendTrap(const ObjectId& id);

    // While it is held, requests wait for their replies.
    void hold(bool held);
    std::function<void()> onRequest; // before each answer

private:
    void lend(uint32_t address);
    void take(const iioPktHdrType& filled);
    void reply(const iioPktHdrType& request);
    void send(std::string_view datagram, uint16_t action);

    Link& link_;
    ObjectTree& objects_;
    uint32_t size_ = 0;
    uint16_t protocol_level_ = 0;
    bool held_ = false;
    int traps_sent_ = 0; // that are still with the card
    std::deque<iioPktHdrType> waiting_;
};

} // namespace printer
