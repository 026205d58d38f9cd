#pragma once

// The keywords behind which there is a list: each line adds an entry, or clears them all.

#include "line/keywords.h"

#include <string>
#include <vector>

namespace vireo {

int setAccess(LineSession& line, const LineInput& input);
int setRawPort(LineSession& line, const LineInput& input);
int setTrapDestination(LineSession& line, const LineInput& input);
int setQueue(LineSession& line, const LineInput& input); // adds and deletes, by the keyword
int setQueueString(LineSession& line, const LineInput& input);
int setDefaultQueue(LineSession& line, const LineInput& input);

// The LPD queues and their strings, a text for each
std::vector<std::string> queueTexts(TmSession session);
std::vector<std::string> queueStringTexts(TmSession session);

struct TrapRow {            // one of the SNMP agent's table
    uint8_t type, spare[3]; // 0: a free entry
    uint32_t address;
    uint16_t port;
    uint8_t network[10];
    char community[33];
    uint8_t version;
    uint16_t interval;
    uint8_t retries, spare_2;
    uint16_t flags;
    uint32_t traps[10][9]; // what the manager has asked the printer for
};
static_assert(sizeof(TrapRow) == 420);
inline constexpr int most_traps = 3;
bool readTraps(TmSession session, TrapRow (&table)[most_traps]);

} // namespace vireo
