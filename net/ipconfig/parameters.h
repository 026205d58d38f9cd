#pragma once

// The settings of the IPv4 configuration (datastore/setting_facts.h).

#include "datastore/setting_facts.h"
#include "datastore/tm.h"
#include "settings/key.h"

#include <span>

namespace vireo {

std::span<const SettingFacts> ipv4Parameters();

uint32_t storedAddress(Key key); // what is in force, 0 when it cannot be read

// What a 0 in the precedence table's place stands for.
uint32_t builtInPrecedence(int index);

// Creates the keys; needs the printer's port count. Start-up only.
int TcpMgrParamInit();

// Registers the keys with the sessions: staging and reading go through the rules of the IPv4 manager.
void tcpTransMgrRegDataObjects();

// The counters and addresses that the print services and the manager show. Start-up only.
int tcpStat_init();

} // namespace vireo
