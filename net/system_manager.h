#pragma once

// The system manager leads the network's configuration managers (IPv4, IPv6, IPsec) through changes that
// concern them all: a shutdown, a new MAC address, a protocol switched on or off, and a committed session that
// needs a restart of the network. It sends them one command at a time, stop, change, start, and waits for each
// answer.
//
// A manager creates a Struct key of 16 bytes for its commands, registers it here, and answers each command once
// it is carried out:
//
//     sysMgrRegisterConfigManager(key_my_commands, manager_ipv4, "tcpMgr", &answer_key);
//     ... on a notification of key_my_commands ...
//     SysMgrCommand command;
//     dmGetStruct(key_my_commands, &command);
//     ... act ...
//     sysMgrAnswer(key_my_commands, command);

#include "datastore/tm.h"

namespace vireo {

enum SysMgrCommandCode : uint32_t { manager_stop = 10, manager_change = 20, manager_start = 30 };
enum SysMgrReason : uint32_t {
    reason_shutdown = 0,
    reason_mac_address = 1,
    reason_protocol = 2,
    // A committed session. Those whom it concerns ask for one of these with `tmSetReConfig`, each with a flag of his own. Of two
    // reasons the first counts.
    reason_policy = 3, // the firewall has other rules: the services of both families start anew
    reason_address = 4 // IPv4 has another address: its services do
};
inline constexpr uint32_t protocol_ipv4 = 1, protocol_ipv6 = 2; // flags of reason_protocol
inline constexpr uint32_t session_ipv4 = 2, session_policy = 4; // flags of a committed session

struct SysMgrCommand {
    uint32_t command; // a SysMgrCommandCode
    uint32_t reason;  // a SysMgrReason
    uint32_t flags;
    TmSession session; // the committed session, still open, in its stop and change commands; else 0
};
static_assert(sizeof(SysMgrCommand) == 16);

struct SysMgrAnswer {
    uint32_t answer; // the command's code + 1
    Key command_key;
};

// Managers are stopped and changed from the highest type to the lowest, and started the other way round.
inline constexpr int manager_ipsec = 3, manager_ipv4 = 4, manager_ipv6 = 5;

// 0, or -2147483648 (0x80000000) when the type is above 5 or four managers are registered already.
int sysMgrRegisterConfigManager(Key command_key, int type, const char* name, Key* answer_key = nullptr);
int sysMgrAnswer(Key command_key, const SysMgrCommand& command); // 0, or -1

inline constexpr Key gSysMgrHandshakeReply = 0x504C0000; // where answers go

// The network stack says here how it takes over another station address: with 1 it reads the driver's address
// again, with 0 it forgets all neighbours and restarts the driver.
using InterfaceControl = void (*)(const char* interface_name, uint32_t value);
void sysMgrSetInterfaceControl(InterfaceControl control);

int sysMgrInit(); // start-up only
int sysMgrActv(); // starts the task
int sysMgrDeactivate();
int sysMgrDestroy();
void sysMgrShow();

} // namespace vireo
