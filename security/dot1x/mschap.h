#pragma once

// Login with a password by MS-CHAPv2 (RFC 2759), the keys that come of it (RFC 3079), and the few other sums that EAP methods
// need. Passwords are in UTF-8.

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vireo {

template<size_t size>
using Octets = std::array<uint8_t, size>;
template<size_t size>
std::string_view textOf(const Octets<size>& octets) {
    return {reinterpret_cast<const char*>(octets.data()), size};
}

Octets<16> ntPasswordHash(std::string_view password);
Octets<16> hashOfHash(const Octets<16>& password_hash); // what a server has that does not know the password
Octets<24> challengeResponse(std::string_view challenge, const Octets<16>& password_hash); // 8 bytes

struct MsChapLogin {
    Octets<16> server_challenge, own_challenge;
    std::string user, password; // the user without a domain
};
Octets<24> ntResponse(const MsChapLogin& login);
// What only a server that knows the password can say: "S=..."
std::string authenticatorResponse(const MsChapLogin& login);

// What the client sends with, then what it receives with.
Octets<32> msChapKeys(const MsChapLogin& login);

// Crypto binding of PEAP version 0: proves that tunnel and password belong to the same two. `tlv` has 60 bytes; those of its
// own sum do not count.
Octets<20> compoundMac(std::string_view tunnel_key, std::string_view inner_keys, std::string_view tlv);

Octets<16> md5(std::string_view data);

// What both sides know after a login, for the keys that the switch may send then.
struct SessionKeys {
    std::string signing, encryption;
};

// The key in a frame of IEEE 802.1X-2001, 7.6. Nothing when it is malformed or not signed with the session's key.
std::optional<std::string> readKeyFrame(std::string_view frame, const SessionKeys& keys);

} // namespace vireo
