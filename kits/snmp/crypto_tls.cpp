/*
 * Implements the digests, key derivation and encryption of version 3 on top of OpenSSL's EVP
 * interface. A pass phrase becomes a key, the key is bound to one engine, and the result serves
 * messageDigest() or one of the two Privacy tables at the end. Digests run through the Digest
 * class and both ciphers through cipher(), which differ only in the algorithm, key and starting
 * vector that they pass.
 */
#include "kits/snmp/crypto.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>

#include <algorithm>
#include <cstring>
#include <memory>

namespace snmp {

namespace {

// These let unique_ptr release OpenSSL's contexts on every way out of a function.
struct FreeDigest {
    void operator()(EVP_MD_CTX* context) const { EVP_MD_CTX_free(context); }
};
struct FreeCipher {
    void operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
};

// Whatever is not SHA counts as MD5, the same choice that keySize() makes, so digest and key
// length agree.
const EVP_MD* algorithm(uint8_t auth_protocol) {
    return auth_protocol == auth_sha ? EVP_sha1() : EVP_md5();
}

// One running digest: parts are added in order, and finish() ends it. It writes 16 bytes for MD5
// and 20 for SHA-1.
class Digest {
public:
    explicit Digest(uint8_t auth_protocol) : context_(EVP_MD_CTX_new()) {
        EVP_DigestInit_ex(context_.get(), algorithm(auth_protocol), nullptr);
    }
    void add(Bytes part) { EVP_DigestUpdate(context_.get(), part.data(), part.size()); }
    void finish(uint8_t* digest) { EVP_DigestFinal_ex(context_.get(), digest, nullptr); }

private:
    std::unique_ptr<EVP_MD_CTX, FreeDigest> context_;
};

// Without padding the output is as long as the input. A block cipher holds back an incomplete last
// block, so the length comes out short and the call returns false. Input and output may be the
// same memory, which desEncode() relies on.
bool cipher(const EVP_CIPHER* algorithm, bool encrypt, const uint8_t* key, const uint8_t* iv, Bytes in,
            uint8_t* out) {
    std::unique_ptr<EVP_CIPHER_CTX, FreeCipher> context(EVP_CIPHER_CTX_new());
    int length = 0;
    return context && EVP_CipherInit_ex(context.get(), algorithm, nullptr, key, iv, encrypt) == 1 &&
           EVP_CIPHER_CTX_set_padding(context.get(), 0) == 1 &&
           EVP_CipherUpdate(context.get(), out, &length, in.data(), static_cast<int>(in.size())) == 1 &&
           length == static_cast<int>(in.size());
}

// Most significant byte first: 258 becomes 0, 0, 1, 2.
void writeNumber(uint32_t value, uint8_t* bytes) {
    for (int i = 3; i >= 0; i--, value >>= 8)
        bytes[i] = static_cast<uint8_t>(value);
}

} // namespace

void hash(uint8_t auth_protocol, std::initializer_list<Bytes> parts, uint8_t* digest) {
    Digest running(auth_protocol);
    for (Bytes part : parts)
        running.add(part);
    running.finish(digest);
}

// This is HMAC: the key, filled up with zeros to 64 bytes, is mixed with one pad for the inner
// digest and with the other for the outer one.
void messageDigest(uint8_t auth_protocol, Bytes key, std::initializer_list<Bytes> parts, uint8_t* digest) {
    constexpr size_t block = 64;
    constexpr uint8_t inner_pad = 0x36, outer_pad = 0x5C;
    uint8_t inner[block], outer[block], whole[longest_key];
    for (size_t i = 0; i < block; i++) {
        uint8_t byte = i < key.size() ? key[i] : 0;
        inner[i] = byte ^ inner_pad;
        outer[i] = byte ^ outer_pad;
    }
    Digest running(auth_protocol);
    running.add(inner);
    for (Bytes part : parts)
        running.add(part);
    running.finish(whole);
    // Reading from and writing to the same array works because the digest is stored only after all
    // parts have been taken in.
    hash(auth_protocol, {outer, {whole, keySize(auth_protocol)}}, whole);
    std::copy_n(whole, digest_size, digest);
}

// Compares just the 12 bytes that a message carries, in a time that does not depend on where they
// differ.
bool sameDigest(const uint8_t* one, const uint8_t* other) {
    return CRYPTO_memcmp(one, other, digest_size) == 0;
}

bool passPhraseKey(uint8_t auth_protocol, Bytes pass_phrase, uint8_t* key) {
    constexpr size_t hashed = 1048576, block = 64;
    // Also keeps an empty phrase from reaching the remainder below as a division by zero.
    if (pass_phrase.size() < shortest_pass_phrase) return false;
    Digest running(auth_protocol);
    uint8_t bytes[block];
    // Hashes the phrase repeated to 1048576 bytes, in 16384 blocks of 64. The count runs on across
    // blocks, so a phrase of 10 characters starts the second block at its fifth.
    for (size_t done = 0; done < hashed;) {
        for (uint8_t& byte : bytes)
            byte = pass_phrase[done++ % pass_phrase.size()];
        running.add(bytes);
    }
    running.finish(key);
    return true;
}

// Mixing in the engine's identifier gives each engine a different key for the same pass phrase.
void localizeKey(uint8_t auth_protocol, Bytes key, Bytes engine_id, uint8_t* localized) {
    hash(auth_protocol, {key, engine_id, key}, localized);
}

namespace {

bool localizedKey(uint8_t auth_protocol, Bytes pass_phrase, Bytes engine_id, uint8_t* localized) {
    uint8_t key[longest_key];
    if (!passPhraseKey(auth_protocol, pass_phrase, key)) return false;
    localizeKey(auth_protocol, {key, keySize(auth_protocol)}, engine_id, localized);
    return true;
}

} // namespace

bool password_to_key_md5(Bytes pass_phrase, Bytes engine_id, uint8_t* localized) {
    return localizedKey(auth_md5, pass_phrase, engine_id, localized);
}

bool password_to_key_sha(Bytes pass_phrase, Bytes engine_id, uint8_t* localized) {
    return localizedKey(auth_sha, pass_phrase, engine_id, localized);
}

// The change must be twice as long as the old key. For 16 bytes, the first 16 are hashed with the
// old key and the next 16 are mixed into the result. The old key is read in full before anything
// is written, so the new one may replace it in place.
void changeKey(uint8_t auth_protocol, Bytes old_key, Bytes change, uint8_t* new_key) {
    size_t size = old_key.size();
    uint8_t mixed[longest_key];
    hash(auth_protocol, {old_key, change.first(size)}, mixed);
    for (size_t i = 0; i < size; i++)
        new_key[i] = mixed[i] ^ change[size + i];
}

// --- DES in CBC mode

namespace {

constexpr size_t des_block = 8;
constexpr uint32_t des_oid[] = {1, 3, 6, 1, 6, 3, 10, 1, 2, 2}, aes_oid[] = {1, 3, 6, 1, 6, 3, 10, 1, 2, 4};

// The second half of the key, mixed with the message's parameters, starts the chain. Three times the same key makes
// triple DES, which the default provider still has, the single one.
bool des(bool encrypt, const uint8_t* key, Bytes in, uint8_t* out, const uint8_t* parameters) {
    uint8_t keys[3 * des_block], iv[des_block];
    // Triple DES encrypts, decrypts and encrypts again. With equal keys the first two steps cancel
    // out, which leaves single DES.
    for (size_t i = 0; i < sizeof keys; i++)
        keys[i] = key[i % des_block];
    for (size_t i = 0; i < des_block; i++)
        iv[i] = key[des_block + i] ^ parameters[i];
    return cipher(EVP_des_ede3_cbc(), encrypt, keys, iv, in, out);
}

// Rounds up to whole blocks: 13 becomes 16, and 16 stays 16.
size_t desSize(size_t length) {
    return (length + des_block - 1) / des_block * des_block;
}

bool desEncode(const uint8_t* key, uint32_t boots, uint32_t, Bytes in, uint8_t* out, uint8_t* parameters) {
    // Overwrites the first four parameter bytes and keeps the engine's number in the other four.
    // This must come before des(), which derives the starting vector from all eight.
    writeNumber(boots, parameters);
    // The zeros fill up the last block. The text is then encrypted in place, so the output needs
    // room for the rounded size.
    memset(out, 0, desSize(in.size()));
    std::ranges::copy(in, out);
    return des(true, key, {out, desSize(in.size())}, out, parameters);
}

// Boots and time go unused, as the parameters hold all that the starting vector needs. The filling
// zeros stay at the end of the output.
bool desDecode(const uint8_t* key, uint32_t, uint32_t, Bytes in, uint8_t* out, const uint8_t* parameters) {
    return in.size() % des_block == 0 && des(false, key, in, out, parameters);
}

// --- AES in 128-bit CFB mode

bool aes(bool encrypt, const uint8_t* key, uint32_t boots, uint32_t time, Bytes in, uint8_t* out,
         const uint8_t* parameters) {
    // Boots, time and the eight parameter bytes make up the 16. Other values for boots or time
    // when decrypting give garbage and not an error.
    uint8_t iv[16];
    writeNumber(boots, iv);
    writeNumber(time, iv + 4);
    std::copy_n(parameters, privacy_parameters_size, iv + 8);
    return cipher(EVP_aes_128_cfb128(), encrypt, key, iv, in, out);
}

// CFB works as a stream, so nothing is filled up.
size_t aesSize(size_t length) {
    return length;
}

// Unlike the DES version, this leaves the parameters as they came.
bool aesEncode(const uint8_t* key, uint32_t boots, uint32_t time, Bytes in, uint8_t* out, uint8_t* parameters) {
    return aes(true, key, boots, time, in, out, parameters);
}

bool aesDecode(const uint8_t* key, uint32_t boots, uint32_t time, Bytes in, uint8_t* out,
               const uint8_t* parameters) {
    return aes(false, key, boots, time, in, out, parameters);
}

} // namespace

const Privacy v3_priv_des{priv_des, des_oid, desSize, desEncode, desDecode};
const Privacy v3_priv_aes{priv_aes, aes_oid, aesSize, aesEncode, aesDecode};

} // namespace snmp
