#pragma once

// Informs of version 2c that wait for their receivers' answers, and are sent again meanwhile.

#include "snmp/trap_destinations.h"

namespace vireo {

class Informs {
public:
    // Sent once already.
    void add(const TrapReceiver& receiver, int32_t request_id, std::vector<uint8_t> message);
    void answered(int32_t request_id);

    uint64_t next() const; // the tick when one is due; 0 when none waits
    void sendDue();

private:
    void makeRoom();

    struct Inform {
        int32_t request_id;
        uint32_t transport;
        uint8_t address[snmp::longest_address];
        std::vector<uint8_t> message;
        uint32_t attempts = 0; // after the first
        uint64_t due = 0;
    };
    std::vector<Inform> waiting_;
};

} // namespace vireo
