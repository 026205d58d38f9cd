#pragma once

// The tables of version 3 as they are stored: one structure for each, with a fixed number of rows.

#include "datastore/setting_facts.h"
#include "kits/snmp/version3.h"

namespace vireo {

std::span<const SettingFacts> userTableSettings();

void loadUserTables(snmp::Version3& version3);
void storeUserTable(snmp::Version3& version3, snmp::TableId table);
void storeAllUserTables(snmp::Version3& version3);

} // namespace vireo
