#include "security/identity.h"

#include "board/kernel/kernel.h"
#include "security/certificates_tls.h"
#include "security/sec_utils.h"

#include <cstring>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>
#include <openssl/x509v3.h>

namespace vireo {

namespace {

using RequestObject = LibraryObject<X509_REQ, X509_REQ_free>;
using ExtensionObject = LibraryObject<X509_EXTENSION, X509_EXTENSION_free>;

bool addEntry(X509_NAME* name, int kind, std::string_view text) {
    const auto add = [&](int encoding) {
        return X509_NAME_add_entry_by_NID(name, kind, encoding,
                                          reinterpret_cast<const unsigned char*>(text.data()),
                                          static_cast<int>(text.size()), -1, 0) == 1;
    };
    return text.empty() || add(MBSTRING_UTF8) || add(MBSTRING_ASC); // the latter takes any byte
}

bool addEntries(X509_NAME* name, int kind, std::string_view between_semicolons) {
    const size_t end = between_semicolons.find(';');
    if (!addEntry(name, kind, between_semicolons.substr(0, end))) return false;
    return end == between_semicolons.npos || addEntries(name, kind, between_semicolons.substr(end + 1));
}

template<size_t size>
std::string_view textIn(const char (&field)[size]) {
    return {field, strnlen(field, size)};
}

bool fillName(X509_NAME* name, const SubjectName& subject) {
    return !textIn(subject.common_name).empty() &&
           addEntry(name, NID_commonName, textIn(subject.common_name)) &&
           addEntry(name, NID_localityName, textIn(subject.locality)) &&
           addEntry(name, NID_stateOrProvinceName, textIn(subject.state)) &&
           addEntry(name, NID_countryName, textIn(subject.country)) &&
           addEntries(name, NID_organizationName, textIn(subject.organisation)) &&
           addEntries(name, NID_organizationalUnitName, textIn(subject.first_unit)) &&
           addEntries(name, NID_organizationalUnitName, textIn(subject.second_unit)) &&
           addEntries(name, NID_organizationalUnitName, textIn(subject.third_unit));
}

const EVP_MD* digestOf(SignatureHash hash) {
    switch (hash) {
    case hash_sha1:
        return EVP_sha1();
    case hash_sha224:
        return EVP_sha224();
    case hash_sha384:
        return EVP_sha384();
    case hash_sha512:
        return EVP_sha512();
    default:
        return EVP_sha256();
    }
}

ExtensionObject purpose() {
    return ExtensionObject(X509V3_EXT_conf_nid(nullptr, nullptr, NID_ext_key_usage, "serverAuth,clientAuth"));
}

bool setTime(ASN1_TIME* time, const std::string& text) {
    const auto date = secUtils_strTimeToInt(text);
    if (!date) return false;
    char digits[20];
    snprintf(digits, sizeof digits, "%04d%02d%02d%02d%02d00Z", date->year, date->month, date->day, date->hour,
             date->minute);
    return ASN1_TIME_set_string_X509(time, digits) == 1; // in the form that its year asks for
}

// Positive, as RFC 5280 wants it.
bool setSerialNumber(X509* certificate) {
    uint32_t number;
    if (RAND_bytes(reinterpret_cast<unsigned char*>(&number), sizeof number) != 1) return false;
    return ASN1_INTEGER_set_uint64(X509_get_serialNumber(certificate), std::max(number & INT32_MAX, 1u)) == 1;
}

} // namespace

std::string makeRsaKey(int bits) {
    std::string der;
    kernel::outside([&] {
        const KeyObject key(EVP_RSA_gen(static_cast<unsigned>(bits)));
        der = toDer(i2d_PrivateKey, key.get());
        ERR_clear_error();
    });
    return der;
}

std::string makeSelfSignedCertificate(const std::string& private_key, const SubjectName& subject,
                                      const std::string& from, const std::string& until, SignatureHash hash) {
    const KeyObject key = readPrivateKey(private_key);
    const X509Object certificate(X509_new());
    X509* const made = certificate.get();
    constexpr long version_3 = 2;
    const bool is_made =
        key && made && X509_set_version(made, version_3) == 1 && setSerialNumber(made) &&
        setTime(X509_getm_notBefore(made), from) && setTime(X509_getm_notAfter(made), until) &&
        fillName(X509_get_subject_name(made), subject) &&
        X509_set_issuer_name(made, X509_get_subject_name(made)) == 1 && X509_set_pubkey(made, key.get()) == 1 &&
        X509_add_ext(made, purpose().get(), -1) == 1 && X509_sign(made, key.get(), digestOf(hash)) > 0;
    ERR_clear_error();
    return is_made ? toDer(i2d_X509, made) : "";
}

std::string makeCertificateRequest(const std::string& private_key, const SubjectName& subject,
                                   SignatureHash hash) {
    const KeyObject key = readPrivateKey(private_key);
    const RequestObject request(X509_REQ_new());
    X509_REQ* const made = request.get();
    const ExtensionObject extension = purpose();
    const LibraryObject<BIO, BIO_free_all> text(BIO_new(BIO_s_mem()));
    const auto askFor = [&] {
        STACK_OF(X509_EXTENSION)* wanted = sk_X509_EXTENSION_new_null();
        sk_X509_EXTENSION_push(wanted, extension.get());
        const bool is_added = X509_REQ_add_extensions(made, wanted) == 1;
        sk_X509_EXTENSION_free(wanted);
        return is_added;
    };
    const bool is_made = key && made && extension && X509_REQ_set_version(made, 0) == 1 &&
                         fillName(X509_REQ_get_subject_name(made), subject) &&
                         X509_REQ_set_pubkey(made, key.get()) == 1 && askFor() &&
                         X509_REQ_sign(made, key.get(), digestOf(hash)) > 0 &&
                         PEM_write_bio_X509_REQ(text.get(), made) == 1;
    ERR_clear_error();
    char* bytes = nullptr;
    const long length = is_made ? BIO_get_mem_data(text.get(), &bytes) : 0;
    return {bytes, static_cast<size_t>(length)};
}

} // namespace vireo
