#include "security/certificates.h"

#include <memory>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

namespace vireo {

namespace {

// Reads one object, which must take all of the bytes.
template<auto read, auto free>
auto readAll(std::string_view der) {
    const auto* position = reinterpret_cast<const unsigned char*>(der.data());
    const unsigned char* end = position + der.size();
    std::unique_ptr<std::remove_pointer_t<decltype(read(nullptr, &position, 0))>, decltype(free)> object(
        read(nullptr, &position, static_cast<long>(der.size())), free);
    if (position != end) object.reset();
    ERR_clear_error(); // the refusal is the answer
    return object;
}

auto readCertificate(std::string_view der) {
    return readAll<d2i_X509, X509_free>(der);
}

EVP_PKEY* anyPrivateKey(EVP_PKEY** key, const unsigned char** position, long length) {
    return d2i_AutoPrivateKey(key, position, length);
}
auto readPrivateKey(std::string_view der) {
    return readAll<anyPrivateKey, EVP_PKEY_free>(der);
}

} // namespace

bool isCertificate(std::string_view der) {
    return readCertificate(der) != nullptr;
}

bool isPrivateKey(std::string_view der) {
    return readPrivateKey(der) != nullptr;
}

bool certificateMatches(std::string_view certificate, std::string_view private_key) {
    const auto read_certificate = readCertificate(certificate);
    const auto key = readPrivateKey(private_key);
    return read_certificate && key && X509_check_private_key(read_certificate.get(), key.get()) == 1;
}

std::string sha1FingerPrint(std::string_view der) {
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    if (EVP_Digest(der.data(), der.size(), digest, &length, EVP_sha1(), nullptr) != 1) return "";
    std::string text;
    for (unsigned i = 0; i < length; ++i) {
        constexpr char digits[] = "0123456789abcdef";
        text += digits[digest[i] >> 4];
        text += digits[digest[i] & 15];
    }
    return text;
}

} // namespace vireo
