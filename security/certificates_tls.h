#pragma once

// Objects of the TLS library from DER, for the files that work with it.

#include "security/tls.h"

#include <memory>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/x509.h>
#include <string_view>

namespace vireo {

template<class T, void (*release)(T*)>
struct LibraryFree {
    void operator()(T* object) const { release(object); }
};
template<class T, void (*release)(T*)>
using LibraryObject = std::unique_ptr<T, LibraryFree<T, release>>;

using X509Object = LibraryObject<X509, X509_free>;
using KeyObject = LibraryObject<EVP_PKEY, EVP_PKEY_free>;

// Null when the bytes are none, or when there are more behind.
X509Object readCertificate(std::string_view der);
KeyObject readPrivateKey(std::string_view der);

// `encode` is one of the library's i2d functions.
template<class T>
std::string toDer(int (*encode)(const T*, unsigned char**), const T* object) {
    const int length = object ? encode(object, nullptr) : 0;
    std::string der(static_cast<size_t>(std::max(length, 0)), 0);
    auto* position = reinterpret_cast<unsigned char*>(der.data());
    if (length > 0) encode(object, &position);
    return der;
}

// "2026-12-23 00:00 UTC"; "" when it makes no sense.
std::string certificateDateText(const ASN1_TIME* time);

// The oldest error of the calling task, which is the cause; none are left afterwards.
TlsError takeLibraryError();

} // namespace vireo
