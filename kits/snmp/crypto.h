#pragma once

// The ciphers and digests of version 3, and how keys come from pass phrases (RFC 3414, RFC 3826).

#include "kits/snmp/protocol.h"

#include <initializer_list>

namespace snmp {

// As the tables of users store them.
enum AuthProtocol : uint8_t { auth_none = 1, auth_md5 = 2, auth_sha = 3 };
enum PrivProtocol : uint8_t { priv_none = 1, priv_des = 2, priv_aes = 3 };

inline constexpr size_t longest_key = 20;
inline constexpr size_t priv_key_size = 16;
inline constexpr size_t digest_size = 12; // of the digest, a message carries so much
inline constexpr size_t privacy_parameters_size = 8;
inline constexpr size_t shortest_pass_phrase = 8;

constexpr size_t keySize(uint8_t auth_protocol) {
    return auth_protocol == auth_sha ? 20 : 16;
}

// The digest of all parts in a row; `digest` has room for `longest_key`.
void hash(uint8_t auth_protocol, std::initializer_list<Bytes> parts, uint8_t* digest);
void messageDigest(uint8_t auth_protocol, Bytes key, std::initializer_list<Bytes> parts, uint8_t* digest);
bool sameDigest(const uint8_t* one, const uint8_t* other); // takes as long for a wrong one

// A pass phrase's key, and the key that one engine knows of it. Both have `keySize` bytes. False when the pass phrase
// is shorter than 8 characters.
bool passPhraseKey(uint8_t auth_protocol, Bytes pass_phrase, uint8_t* key);
void localizeKey(uint8_t auth_protocol, Bytes key, Bytes engine_id, uint8_t* localized);
bool password_to_key_md5(Bytes pass_phrase, Bytes engine_id, uint8_t* localized);
bool password_to_key_sha(Bytes pass_phrase, Bytes engine_id, uint8_t* localized);

// The key that a manager's key change makes of the old one: `change` is random bytes and a difference, each as long as
// the key.
void changeKey(uint8_t auth_protocol, Bytes old_key, Bytes change, uint8_t* new_key);

// A way to encrypt. `size` is the length of so many bytes when they are encrypted. `parameters` travel with the
// message; they come to `encode` filled with a number that the engine uses once only.
struct Privacy {
    uint8_t protocol;
    Oid oid;
    size_t (*size)(size_t length);
    bool (*encode)(const uint8_t* key, uint32_t boots, uint32_t time, Bytes in, uint8_t* out,
                   uint8_t* parameters);
    bool (*decode)(const uint8_t* key, uint32_t boots, uint32_t time, Bytes in, uint8_t* out,
                   const uint8_t* parameters);
};
extern const Privacy v3_priv_des, v3_priv_aes;

} // namespace snmp
