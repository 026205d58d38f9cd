#include "security/certificates_tls.h"
#include "security/new_identity.h"

#include <openssl/objects.h>

namespace vireo {

static bool namesUnit(X509_NAME* name, const std::string& unit) {
    for (int place = -1; (place = X509_NAME_get_index_by_NID(name, NID_organizationalUnitName, place)) >= 0;) {
        const ASN1_STRING* text = X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, place));
        if (std::string_view(reinterpret_cast<const char*>(ASN1_STRING_get0_data(text)),
                             static_cast<size_t>(ASN1_STRING_length(text))) == unit)
            return true;
    }
    return false;
}

// Several entries of one kind stand between semicolons.
static std::string entriesOf(X509_NAME* name, int kind) {
    std::string texts;
    for (int place = -1; (place = X509_NAME_get_index_by_NID(name, kind, place)) >= 0;) {
        unsigned char* utf8 = nullptr;
        const int length =
            ASN1_STRING_to_UTF8(&utf8, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, place)));
        if (!texts.empty()) texts += ';';
        if (length > 0) texts.append(reinterpret_cast<char*>(utf8), static_cast<size_t>(length));
        OPENSSL_free(utf8);
    }
    return texts;
}

template<size_t size>
static void fill(char (&field)[size], const std::string& text) {
    field[text.copy(field, size - 1)] = 0;
}

CertificateOwner ownerOf(const std::string& der) {
    CertificateOwner owner;
    const X509Object certificate = readCertificate(der);
    if (!certificate) return owner;
    X509_NAME* name = X509_get_subject_name(certificate.get());
    SubjectName& subject = owner.subject;
    fill(subject.common_name, entriesOf(name, NID_commonName));
    fill(subject.organisation, entriesOf(name, NID_organizationName));
    fill(subject.locality, entriesOf(name, NID_localityName));
    fill(subject.state, entriesOf(name, NID_stateOrProvinceName));
    fill(subject.country, entriesOf(name, NID_countryName));
    // The card's own certificates begin with its station address and product number.
    std::string units = entriesOf(name, NID_organizationalUnitName);
    const auto takeShort = [&](auto& field) {
        const std::string first = units.substr(0, units.find(';'));
        if (first.size() >= sizeof field) return;
        fill(field, first);
        units.erase(0, std::min(first.size() + 1, units.size()));
    };
    takeShort(subject.first_unit);
    if (subject.first_unit[0]) takeShort(subject.second_unit);
    fill(subject.third_unit, units);
    owner.from = certificateDateText(X509_get0_notBefore(certificate.get()));
    owner.until = certificateDateText(X509_get0_notAfter(certificate.get()));
    ERR_clear_error();
    return owner;
}

bool isOwnAndWeak(const std::string& der, const std::string& station_digits) {
    const X509Object certificate = readCertificate(der);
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
        return key && EVP_PKEY_get_base_id(key) == EVP_PKEY_RSA && EVP_PKEY_get_bits(key) < 2048;
    }
}

} // namespace vireo
