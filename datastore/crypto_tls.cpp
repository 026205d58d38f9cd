#include "datastore/crypto.h"

#include <memory>
#include <openssl/evp.h>
#include <openssl/rand.h>

namespace vireo {

namespace {

bool aes256(bool encrypt, const uint8_t key[32], const void* input, void* output, int length,
            int* output_length) {
    const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> context(EVP_CIPHER_CTX_new(),
                                                                             EVP_CIPHER_CTX_free);
    const uint8_t no_vector[16] = {};
    auto* out = static_cast<uint8_t*>(output);
    int body = 0, rest = 0;
    if (!context || !EVP_CipherInit_ex(context.get(), EVP_aes_256_cbc(), nullptr, key, no_vector, encrypt) ||
        !EVP_CipherUpdate(context.get(), out, &body, static_cast<const uint8_t*>(input), length) ||
        !EVP_CipherFinal_ex(context.get(), out + body, &rest))
        return false;
    *output_length = body + rest;
    return true;
}

} // namespace

bool sha256(const void* data, size_t length, uint8_t digest[32]) {
    return EVP_Digest(data, length, digest, nullptr, EVP_sha256(), nullptr) == 1;
}
bool sha512(const void* data, size_t length, uint8_t digest[64]) {
    return EVP_Digest(data, length, digest, nullptr, EVP_sha512(), nullptr) == 1;
}

bool aes256Encrypt(const uint8_t key[32], const void* input, void* output, int length, int* output_length) {
    return aes256(true, key, input, output, length, output_length);
}

bool aes256Decrypt(const uint8_t key[32], const void* input, void* output, int length, int* output_length) {
    return aes256(false, key, input, output, length, output_length);
}

bool randomBytes(void* buffer, size_t length) {
    return RAND_bytes(static_cast<uint8_t*>(buffer), static_cast<int>(length)) == 1;
}

void addToRandomPool(const void* data, size_t length) {
    RAND_add(data, static_cast<int>(length), 0);
}

} // namespace vireo
