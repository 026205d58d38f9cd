#pragma once

// The engine's counters. Any task may read them or add to them.

#include <atomic>
#include <cstdint>

namespace snmp {

// By their arcs in the snmp group (1.3.6.1.2.1.11).
enum SnmpGroup {
    snmpInPkts = 1,
    snmpOutPkts = 2,
    snmpInBadVersions = 3,
    snmpInBadCommunityNames = 4,
    snmpInBadCommunityUses = 5,
    snmpInASNParseErrs = 6,
    snmpInTooBigs = 8,
    snmpInNoSuchNames = 9,
    snmpInBadValues = 10,
    snmpInReadOnlys = 11,
    snmpInGenErrs = 12,
    snmpInTotalReqVars = 13,
    snmpInTotalSetVars = 14,
    snmpInGetRequests = 15,
    snmpInGetNexts = 16,
    snmpInSetRequests = 17,
    snmpInGetResponses = 18,
    snmpInTraps = 19,
    snmpOutTooBigs = 20,
    snmpOutNoSuchNames = 21,
    snmpOutBadValues = 22,
    snmpOutGenErrs = 24,
    snmpOutGetRequests = 25,
    snmpOutGetNexts = 26,
    snmpOutSetRequests = 27,
    snmpOutGetResponses = 28,
    snmpOutTraps = 29,
    snmpEnableAuthenTraps = 30, // a setting, 1 on or 2 off, that lives among them
    snmp_group_end,
};

// By their arcs in snmpMPDStats, usmStats and the target MIB.
enum MpdStats { snmpUnknownSecurityModels = 1, snmpInvalidMsgs = 2, snmpUnknownPDUHandlers = 3, mpd_stats_end };
enum UsmStats {
    usmStatsUnsupportedSecLevels = 1,
    usmStatsNotInTimeWindows = 2,
    usmStatsUnknownUserNames = 3,
    usmStatsUnknownEngineIDs = 4,
    usmStatsWrongDigests = 5,
    usmStatsDecryptionErrors = 6,
    usm_stats_end,
};
enum TargetStats { snmpUnavailableContexts = 4, snmpUnknownContexts = 5, target_stats_end };

struct Counters {
    std::atomic<uint32_t> snmp[snmp_group_end] = {};
    std::atomic<uint32_t> mpd[mpd_stats_end] = {};
    std::atomic<uint32_t> usm[usm_stats_end] = {};
    std::atomic<uint32_t> target[target_stats_end] = {};

    Counters() { snmp[snmpEnableAuthenTraps] = 2; }
};

} // namespace snmp
