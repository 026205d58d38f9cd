#pragma once

// 802.1X: how the card logs in to a switch that guards its ports.

#include "settings/setting.h"

namespace vireo {

// ------------------------------------------------------------------------------------------------ what people set

inline constexpr Setting<bool> key_dot1x_enabled{0x884A0001};

enum Dot1xFailure : uint32_t { dot1x_stay_shut, dot1x_open_port };
// When the login fails, or nobody asks for one
inline constexpr Setting<Dot1xFailure> key_dot1x_failure_action{0x884A0002};

enum EapMethods : uint32_t { eap_md5_bit = 1, eap_tls_bit = 2, eap_leap_bit = 4, eap_peap_bit = 8 }; // bits
inline constexpr Setting<uint32_t> key_eap_methods{0x88018005};

inline constexpr Setting<std::string> key_dot1x_user{0x9801800A};
inline constexpr Key key_dot1x_password = 0xA801800B; // in UTF-8
// Said in the clear in place of the user's name
inline constexpr Setting<std::string> key_dot1x_outer_identity{0x98360043};

// How the authentication server calls itself; empty: any server that a trusted CA vouches for.
struct Dot1xServer {
    char name[256];
    uint32_t matches_exactly; // 0: the end of its name is enough
};
inline constexpr Setting<Dot1xServer> key_dot1x_server{0x9001800C};

// ---------------------------------------------------------------------------------------- the protocol (IEEE 802.1X)

// Seconds: after a refusal, for each step, between starts
inline constexpr Setting<uint32_t> key_held_period{0x88360002};
inline constexpr Setting<uint32_t> key_auth_period{0x88360003}, key_start_period{0x88360004};
inline constexpr Setting<uint32_t> key_max_start{0x88360005};
inline constexpr Setting<bool> key_needs_authentication{0x88360006}; // 0: a silent switch counts as open
inline constexpr Setting<uint32_t> key_tunnel_authentication{0x88360042};

inline constexpr Setting<bool> key_dot1x_initialise{0x08360012}; // written 1: start anew

// To read only
enum SupplicantState : uint32_t {
    supplicant_disconnected = 1,
    supplicant_logoff,
    supplicant_connecting,
    supplicant_authenticating,
    supplicant_authenticated,
    supplicant_acquired,
    supplicant_held
};
inline constexpr Setting<SupplicantState> key_supplicant_state{0x08360033};
inline constexpr Setting<bool> key_dot1x_ready{0x08360000}, key_dot1x_manager_ready{0x084A0000};
inline constexpr Setting<bool> key_dot1x_port_enabled{0x08360013}, key_dot1x_logged_on{0x08360014};
inline constexpr Setting<bool> key_dot1x_authorised{0x08360021}, key_dot1x_in_progress{0x08360022};
inline constexpr Setting<bool> key_authenticator_seen{0x08360051}; // somebody spoke 802.1X while it was off
inline constexpr Setting<uint32_t> key_dot1x_version{0x08360031};
inline constexpr Key key_dot1x_capabilities = 0x28360032;          // one byte
inline constexpr Setting<uint32_t> key_eap_method{0x08360044};     // in use: 4, 13 TLS, 17 LEAP, 25 PEAP
inline constexpr Setting<uint32_t> key_failover_timer{0x8801800D}; // 1: a silent switch opens the port
inline constexpr Key key_dot1x_counters = 0x08360034;              // ten keys, one behind the other
inline constexpr Setting<uint32_t> key_eapol_last_version{0x0836003E};
inline constexpr Key key_eapol_last_source = 0x1036003F,
                     key_eapol_destination = 0x10360015; // station addresses

} // namespace vireo
