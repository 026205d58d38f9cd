#pragma once

// The keywords behind which there is a list: each line adds an entry, or clears them all.

#include "line/keywords.h"
#include "settings/snmp_traps.h"

#include <string>
#include <vector>

namespace vireo {

int setAccess(LineSession& line, const LineInput& input);
int setRawPort(LineSession& line, const LineInput& input);
int setTrapDestination(LineSession& line, const LineInput& input);
int setQueue(LineSession& line, const LineInput& input); // adds and deletes, by the keyword
int setQueueString(LineSession& line, const LineInput& input);
int setDefaultQueue(LineSession& line, const LineInput& input);

// Strings that were deleted, but that a queue still sends, stay. Returns their names.
std::vector<std::string> keepSentStrings(TmSession session);

// The LPD queues and their strings, a text for each
std::vector<std::string> queueTexts(TmSession session);
std::vector<std::string> queueStringTexts(TmSession session);

bool readTraps(TmSession session, TrapDestinationTable& table);

} // namespace vireo
