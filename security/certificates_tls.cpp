#include "security/certificates.h"

#include "security/certificates_tls.h"

namespace vireo {

// Reads one object, which must take all of the bytes.
template<class Object, class T>
static Object readAll(T* (*read)(T**, const unsigned char**, long), std::string_view der) {
    const auto* position = reinterpret_cast<const unsigned char*>(der.data());
    const unsigned char* end = position + der.size();
    Object object(read(nullptr, &position, static_cast<long>(der.size())));
    if (position != end) object.reset();
    ERR_clear_error(); // the refusal is the answer
    return object;
}

X509Object readCertificate(std::string_view der) {
    return readAll<X509Object>(d2i_X509, der);
}

KeyObject readPrivateKey(std::string_view der) {
    return readAll<KeyObject>(d2i_AutoPrivateKey, der);
}

TlsError takeLibraryError() {
    const unsigned long error = ERR_get_error();
    ERR_clear_error();
    char text[256];
    ERR_error_string_n(error, text, sizeof text);
    return {ERR_GET_LIB(error), ERR_GET_REASON(error), text};
}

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

} // namespace vireo
