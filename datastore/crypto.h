#pragma once

// The few primitives that stored data is protected with.

#include <cstddef>
#include <cstdint>

namespace vireo {

bool sha256(const void* data, size_t length, uint8_t digest[32]);
bool sha512(const void* data, size_t length, uint8_t digest[64]);

// AES-256 in CBC mode with a zero initialisation vector and standard padding. Encryption writes up to 16 bytes more than
// it reads. False when the library fails or, in decryption, the padding is wrong: the last 16 bytes are not valid then.
bool aes256Encrypt(const uint8_t key[32], const void* input, void* output, int length, int* output_length);
bool aes256Decrypt(const uint8_t key[32], const void* input, void* output, int length, int* output_length);

bool randomBytes(void* buffer, size_t length);
inline uint32_t randomBelow(uint32_t limit) {
    uint32_t word = 0;
    randomBytes(&word, sizeof word);
    return word % limit;
}
void addToRandomPool(const void* data, size_t length);

} // namespace vireo
