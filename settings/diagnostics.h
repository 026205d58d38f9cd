#pragma once

// Tests that the card runs when somebody asks for them: choose what in `key_diagnostics_tasks`, then write `diagnostics_start`.

#include "settings/setting.h"

namespace vireo {

enum DiagnosticsCommand : uint32_t { diagnostics_start = 0, diagnostics_stop = 1 };
inline constexpr Setting<DiagnosticsCommand> key_diagnostics_command{0x08490000}; // reads "stop" if none runs

// A write adds its bits; 0 clears them.
enum DiagnosticsTask : uint32_t {
    diagnose_ping = 1,
    diagnose_lan = 2,
    diagnose_http = 4,
    diagnose_snmp = 8,
    diagnose_data_path = 0x10
};
inline constexpr Setting<uint32_t> key_diagnostics_tasks{0x08490001}, key_diagnostics_task_state{0x08490012};

enum DiagnosticsState : uint32_t { diagnostics_idle = 1, diagnostics_tests = 2, diagnostics_ping = 3 };
inline constexpr Setting<DiagnosticsState> key_diagnostics_state{0x0849000D};

inline constexpr Setting<uint32_t> key_ping_address{0x20490002};
inline constexpr Setting<std::string> key_ping_ipv6_address{0x18490011};
inline constexpr Setting<bool> key_ping_uses_ipv6{0x08490010};
inline constexpr Setting<uint32_t> key_ping_size{0x08490003}, key_ping_timeout{0x08490004},
    key_ping_count{0x08490005};                                  // bytes, s
inline constexpr Setting<bool> key_ping_keeps_quiet{0x08490006}; // 0: the results are printed
// Results; times in milliseconds
inline constexpr Setting<uint32_t> key_ping_sent{0x08490007}, key_ping_received{0x08490008},
    key_ping_lost{0x08490009}; // lost: percent
inline constexpr Setting<uint32_t> key_ping_shortest{0x0849000A}, key_ping_longest{0x0849000B},
    key_ping_average{0x0849000C};

inline constexpr Setting<uint32_t> key_test_hours{0x0849000E}; // 0: until somebody stops the tests

// Kept over a restart, which may come in the middle of a test.
enum SavedDot1x : uint32_t { dot1x_switched_off = 1, dot1x_nothing_saved = 10 };
inline constexpr Setting<SavedDot1x> key_saved_dot1x{0x8849000F};

} // namespace vireo
