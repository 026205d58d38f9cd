#pragma once

// The settings of the IPv4 configuration (datastore/setting_facts.h).

#include "datastore/setting_facts.h"
#include "datastore/tm.h"
#include "settings/key.h"

#include <span>
#include <vector>

namespace vireo {

// Creates settings that follow the rules of the IPv4 configuration: sessions ask its manager who may set them, and its resets take
// them back. Each room hands in its own. -1 when one failed: the others are there.
int keepIpv4Settings(std::span<const SettingFacts> settings);
const std::vector<Key>& ipv4Parameters(); // all of them

// Names for the values of switches that are on at 0.
inline constexpr ValueName off_is_1[] = {{"0", 0},       {"1", 1},  {"ENABLE", 0},
                                         {"DISABLE", 1}, {"ON", 0}, {"OFF", 1}};

uint32_t storedAddress(Key key); // what is in force, 0 when it cannot be read

// What a 0 in the precedence table's place stands for.
uint32_t builtInPrecedence(int index);

// Creates the keys; needs the printer's port count. Start-up only.
int TcpMgrParamInit();

// What the manager shows: counters, addresses and warnings. Start-up only.
int tcpStat_init();

} // namespace vireo
