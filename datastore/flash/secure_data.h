#pragma once

// Encryption of what the card keeps: the persistent settings and the secure storage of certificates and keys.
// One AES-256 key that is never stored; it is derived at start-up from a seed in the secure storage and from
// key material that belongs to this device.
//
// Lengths go up to 65,535 bytes. All return 0, or -1 when they fail; the output is not valid then
// (of a damaged text, what was decrypted before its last 16 bytes is).

#include <cstdint>

namespace vireo {

// Derives the key from the storage's seed. Writes a fresh seed first when the storage has none.
int secUtilsCryptoInit();
bool secUtilsKeyReady(); // without a key, encryption and decryption fail

// AES-256-CBC with standard padding: the output is up to 16 bytes longer than the input.
int secUtils_encryptData(const void* input, void* output, int length, int* output_length);
int secUtils_decryptData(const void* input, void* output, int length, int* output_length);

int secUtils_SHA256(const void* data, int length, uint8_t digest[32]);

// For the secure storage: a fresh seed, and the key that belongs to a seed.
inline constexpr int seed_size = 64;
int secUtils_initSeedKey(uint8_t seed[seed_size]);
int secUtils_generateAesKey(const uint8_t seed[seed_size]);
void secUtilsForgetKey(); // when its seed could not be stored
int secUtils_getMagicVal(uint32_t index, uint8_t digest[32]);

} // namespace vireo
