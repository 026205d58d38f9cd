/*
 * Computes the sums for password logins with OpenSSL's old ciphers and digests; the define must
 * stand before its headers to have an effect. Passwords become UTF-16 and then an MD4 hash, from
 * which challengeResponse, the server's expected answer and the session keys all derive.
 * compoundMac ties a tunnel to the keys of the login inside it, and readKeyFrame checks and
 * decrypts a key that arrives after a login. Nothing is kept between calls.
 */
#define OPENSSL_SUPPRESS_DEPRECATED // the old sums have no other way without loading more of the library

#include "security/dot1x/mschap.h"

#include "platform/bytes.h"

#include <algorithm>
#include <cstring>
#include <openssl/des.h>
#include <openssl/hmac.h>
#include <openssl/md4.h>
#include <openssl/md5.h>
#include <openssl/rc4.h>
#include <openssl/sha.h>

namespace vireo {

static const uint8_t* bytesOf(std::string_view text) {
    return reinterpret_cast<const uint8_t*>(text.data());
}

static Octets<16> md4(std::string_view data) {
    Octets<16> digest;
    MD4(bytesOf(data), data.size(), digest.data());
    return digest;
}

Octets<16> md5(std::string_view data) {
    Octets<16> digest;
    MD5(bytesOf(data), data.size(), digest.data());
    return digest;
}

static Octets<20> sha1(std::initializer_list<std::string_view> pieces) {
    std::string data;
    for (const std::string_view piece : pieces)
        data += piece;
    Octets<20> digest;
    SHA1(bytesOf(data), data.size(), digest.data());
    return digest;
}

// UTF-16, little-endian. A byte that is no UTF-8 stands for itself.
static std::string wide(std::string_view text) {
    std::string result;
    const auto put = [&](uint32_t unit) {
        result += static_cast<char>(unit);
        result += static_cast<char>(unit >> 8);
    };
    for (size_t i = 0; i < text.size();) {
        const auto first = static_cast<uint8_t>(text[i]);
        // The number of bytes that should follow. 80 to BF are no first bytes, and C0 and C1 could
        // only begin overlong forms, so these get 0 and stand for themselves.
        const size_t more = first >= 0xF0 && first < 0xF8 ? 3 : first >= 0xE0 ? 2 : first >= 0xC2 ? 1 : 0;
        // Strips the length marker: C3 leaves 3, and a following BC makes it 3 << 6 | 3C = FC.
        uint32_t character = more == 0 ? first : first & (0x3Fu >> more);
        // The bound is checked before any following byte is read; F8 and above got a count of 2
        // but are ruled out here.
        bool is_whole = more > 0 && first < 0xF8 && i + more < text.size();
        for (size_t k = 1; is_whole && k <= more; ++k) {
            is_whole = (text[i + k] & 0xC0) == 0x80;
            character = character << 6 | (text[i + k] & 0x3F);
        }
        // Only the first byte is used up then, and the next round looks at the following one
        // afresh.
        if (!is_whole) character = first;
        i += is_whole ? more + 1 : 1;
        if (character >= 0x10000) {
            // Beyond 16 bits it takes a surrogate pair: 1F600 less 10000 is F600, which gives D83D
            // and DE00.
            put(0xD800 + ((character - 0x10000) >> 10));
            put(0xDC00 + ((character - 0x10000) & 0x3FF));
        } else {
            put(character);
        }
    }
    return result;
}

Octets<16> ntPasswordHash(std::string_view password) {
    return md4(wide(password));
}

Octets<16> hashOfHash(const Octets<16>& password_hash) {
    return md4(textOf(password_hash));
}

// Seven bytes are a key; the cipher wants a parity bit behind each seven bits.
static void encrypt(const uint8_t* key, const uint8_t* clear, uint8_t* output) {
    DES_cblock spread;
    for (int i = 0; i < 8; ++i) {
        // Each output byte takes the next seven of the 56 bits into its upper bits: the second one
        // gets the last bit of key[0] and the upper six of key[1]. The mask clears the place for
        // the parity.
        const int before = i > 0 ? key[i - 1] << (8 - i) : 0, here = i < 7 ? key[i] >> i : 0;
        spread[i] = static_cast<uint8_t>((before | here) & 0xFE);
    }
    DES_key_schedule schedule;
    DES_set_odd_parity(&spread);
    // Unchecked, since a key cut from a hash may be one that DES counts as weak, and the answer
    // must be computed all the same.
    DES_set_key_unchecked(&spread, &schedule);
    DES_cblock block;
    std::memcpy(block, clear, sizeof block);
    DES_ecb_encrypt(&block, reinterpret_cast<DES_cblock*>(output), &schedule, DES_ENCRYPT);
}

// Reads 8 bytes of the challenge whatever the view's size, so the caller must see to the length.
Octets<24> challengeResponse(std::string_view challenge, const Octets<16>& password_hash) {
    // Three keys of 7 bytes need 21, but the hash has 16: the third key is its last two bytes and
    // five zeros.
    Octets<21> keys{};
    std::copy(password_hash.begin(), password_hash.end(), keys.begin());
    Octets<24> response;
    for (int i = 0; i < 3; ++i)
        encrypt(&keys[static_cast<size_t>(i) * 7], bytesOf(challenge), &response[static_cast<size_t>(i) * 8]);
    return response;
}

// Shrinks both 16-byte challenges and the user name to the 8 bytes that challengeResponse takes.
// The own challenge comes first, and the name must be exactly what the server hashes, hence no
// domain.
static std::string challengeHash(const MsChapLogin& login) {
    const auto digest = sha1({textOf(login.own_challenge), textOf(login.server_challenge), login.user});
    return std::string(textOf(digest).substr(0, 8));
}

Octets<24> ntResponse(const MsChapLogin& login) {
    return challengeResponse(challengeHash(login), ntPasswordHash(login.password));
}

std::string authenticatorResponse(const MsChapLogin& login) {
    constexpr char magic1[] = "Magic server to client signing constant",
                   magic2[] = "Pad to make it do more than one iteration";
    const auto hash = hashOfHash(ntPasswordHash(login.password));
    // Mixes in the card's own response, so the result fits this one login only. The client
    // compares the text, so the digits must be upper case.
    const auto first = sha1({textOf(hash), textOf(ntResponse(login)), magic1});
    const auto digest = sha1({textOf(first), challengeHash(login), magic2});
    std::string text = "S=";
    for (const uint8_t byte : digest) {
        char digits[3];
        snprintf(digits, sizeof digits, "%02X", byte);
        text += digits;
    }
    return text;
}

Octets<32> msChapKeys(const MsChapLogin& login) {
    constexpr char master[] = "This is the MPPE Master Key";
    constexpr char sends[] =
        "On the client side, this is the send key; on the server side, it is the receive key.";
    constexpr char receives[] =
        "On the client side, this is the receive key; on the server side, it is the send key.";
    const auto hash = hashOfHash(ntPasswordHash(login.password));
    const auto digest = sha1({textOf(hash), textOf(ntResponse(login)), master});
    // A view into digest, which therefore has to stay alive until both keys are made.
    const std::string_view master_key = textOf(digest).substr(0, 16);
    const std::string zeros(40, 0), pads(40, '\xF2');
    Octets<32> keys;
    // The two sums differ only in the sentence in the middle, which is what gives each direction
    // its own key.
    const auto send = sha1({master_key, zeros, sends, pads}),
               receive = sha1({master_key, zeros, receives, pads});
    std::copy_n(send.begin(), 16, keys.begin());
    std::copy_n(receive.begin(), 16, keys.begin() + 16);
    return keys;
}

static Octets<20> hmacSha1(std::string_view key, std::string_view data) {
    Octets<20> digest;
    HMAC(EVP_sha1(), key.data(), static_cast<int>(key.size()), bytesOf(data), data.size(), digest.data(),
         nullptr);
    return digest;
}

Octets<20> compoundMac(std::string_view tunnel_key, std::string_view inner_keys, std::string_view tlv) {
    constexpr size_t sum_offset = 40, sum_size = 20, tunnel_key_size = 40;
    constexpr char peap = 25;
    const std::string seed = "Inner Methods Compound Keys" + std::string(inner_keys);
    Octets<20> key{};
    std::string before;
    // Each round hashes the one before it, with its number and two zero bytes behind the seed.
    // Three rounds of 20 bytes make 60, of which only the last 20 are used as the key, so the
    // earlier ones are not kept.
    for (char round = 1; round <= 3; ++round) {
        key = hmacSha1(tunnel_key.substr(0, tunnel_key_size), before + seed + round + '\0' + '\0');
        before = textOf(key);
    }
    std::string data(tlv);
    // The sum cannot cover itself, so its 20 bytes count as zero. This writes up to byte 60, so a
    // shorter tlv is not allowed.
    std::fill_n(data.begin() + sum_offset, sum_size, 0);
    return hmacSha1(textOf(key), data + peap);
}

std::optional<std::string> readKeyFrame(std::string_view frame, const SessionKeys& keys) {
    constexpr size_t kind_at = 4, length_at = 5, seed_at = 15, sum_at = 32, key_at = 48, longest = 80;
    constexpr size_t seed_size = 16, sum_size = 16;
    constexpr char rc4 = 1;
    // The size is checked first, because the fixed offsets below are read without further checks.
    // At most 32 bytes of hidden key fit.
    if (frame.size() < key_at || frame.size() > longest || frame[kind_at] != rc4 || keys.signing.empty())
        return {};
    std::string unsigned_frame(frame);
    // The sender signed the frame with this field zero, so it must be zero here as well; the rest
    // is covered as it came.
    std::fill_n(unsigned_frame.begin() + sum_at, sum_size, 0);
    Octets<sum_size> sum;
    HMAC(EVP_md5(), keys.signing.data(), static_cast<int>(keys.signing.size()), bytesOf(unsigned_frame),
         frame.size(), sum.data(), nullptr);
    if (frame.substr(sum_at, sum_size) != textOf(sum)) return {};

    const std::string_view hidden = frame.substr(key_at);
    // Without hidden bytes the frame gives just a length, and the key is the beginning of the
    // session's own: 13 means its first 13 bytes. A greater length than there is gives all of it.
    if (hidden.empty()) return keys.encryption.substr(0, loadBig16(frame.data() + length_at));
    // The frame's 16 bytes come before the session's key; the other order would give another key
    // stream.
    const std::string seed = std::string(frame.substr(seed_at, seed_size)) + keys.encryption;
    std::string key(hidden.size(), '\0');
    RC4_KEY stream;
    RC4_set_key(&stream, static_cast<int>(seed.size()), bytesOf(seed));
    // RC4 is its own inverse and keeps the length, so 13 hidden bytes give a key of 13.
    RC4(&stream, hidden.size(), bytesOf(hidden), reinterpret_cast<uint8_t*>(key.data()));
    return key;
}

} // namespace vireo
