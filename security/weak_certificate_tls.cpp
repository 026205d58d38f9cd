/*
 * Tells whether a certificate's issuer names the given station digits as an organizational unit
 * and whether it is weak: signed with MD2, MD4, MD5 or SHA-1, or holding an RSA key below 2048
 * bits.
 */
#include "security/certificates_tls.h"
#include "security/new_identity.h"

#include <openssl/objects.h>

namespace vireo {

static bool namesUnit(X509_NAME* name, const std::string& unit) {
    // A name can have several units. The search begins after `place`, hence -1 at first, and a
    // negative result ends it.
    for (int place = -1; (place = X509_NAME_get_index_by_NID(name, NID_organizationalUnitName, place)) >= 0;) {
        const ASN1_STRING* text = X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, place));
        if (std::string_view(reinterpret_cast<const char*>(ASN1_STRING_get0_data(text)),
                             static_cast<size_t>(ASN1_STRING_length(text))) == unit)
            return true;
    }
    return false;
}

bool isOwnAndWeak(const std::string& der, const std::string& station_digits) {
    const X509Object certificate = readCertificate(der);
    // Empty digits would match an empty unit, so they count as no match.
    if (!certificate || station_digits.empty() ||
        !namesUnit(X509_get_issuer_name(certificate.get()), station_digits))
        return false;
    switch (X509_get_signature_nid(certificate.get())) {
    case NID_md2WithRSAEncryption:
    case NID_md4WithRSAEncryption:
    case NID_md5WithRSAEncryption:
    case NID_sha1WithRSAEncryption:
        return true;
    default:
        const EVP_PKEY* key = X509_get0_pubkey(certificate.get());
        // 1024 bits are weak, 2048 are not; keys of other kinds are not judged by length.
        return key && EVP_PKEY_get_base_id(key) == EVP_PKEY_RSA && EVP_PKEY_get_bits(key) < 2048;
    }
}

} // namespace vireo
