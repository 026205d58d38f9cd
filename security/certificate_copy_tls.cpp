#include "security/certificate_copy.h"

#include "security/certificates_tls.h"
#include "security/sec_utils.h"

#include <algorithm>
#include <map>
#include <openssl/asn1.h>
#include <openssl/x509v3.h>

namespace vireo {

namespace {

// Fields are named by the library's numbers where it has one; the rest by these.
enum : int {
    version = -1,
    serial_number = -2,
    algorithm = -3,
    valid_from = -4,
    valid_until = -5,
    public_key = -6,
    issuer_id = -7,
    subject_id = -8,
    signature = -9,
    unknown_extension = -10,
    unknown_name = 0
};

struct Field {
    int kind, n = 0;
    int name = -1; // of the subject or the issuer
    auto operator<=>(const Field&) const = default;
};

constexpr int extensions[] = {NID_authority_key_identifier,
                              NID_subject_key_identifier,
                              NID_key_usage,
                              NID_private_key_usage_period,
                              NID_certificate_policies,
                              NID_subject_alt_name,
                              NID_issuer_alt_name,
                              NID_basic_constraints,
                              NID_policy_constraints,
                              NID_ext_key_usage,
                              NID_crl_distribution_points};
constexpr int most_unknown_extensions = 10;

constexpr int single_names[] = {
    NID_commonName,          NID_pkcs9_emailAddress, NID_surname,          NID_countryName,
    NID_stateOrProvinceName, NID_localityName,       NID_organizationName, NID_title,
    NID_givenName,           NID_initials,           NID_dnQualifier};
constexpr struct {
    int kind, most;
} repeated_names[] = {{NID_organizationalUnitName, 4}, {NID_domainComponent, 4}, {unknown_name, 5}};

// What the library prints.
class Print {
public:
    Print() : text_(BIO_new(BIO_s_mem())) {}
    operator BIO*() const { return text_.get(); }
    std::string take() const {
        char* bytes = nullptr;
        const long length = BIO_get_mem_data(text_.get(), &bytes);
        return {bytes, static_cast<size_t>(length)};
    }

private:
    LibraryObject<BIO, BIO_free_all> text_;
};

std::string hex(const ASN1_STRING* bytes, int in_a_line = 0) {
    std::string text;
    const int length = ASN1_STRING_length(bytes);
    for (int i = 0; i < length; ++i) {
        char digits[4];
        snprintf(digits, sizeof digits, "%02x%s", ASN1_STRING_get0_data(bytes)[i], i + 1 < length ? ":" : "");
        if (in_a_line && i % in_a_line == 0) text += '\n';
        text += digits;
    }
    return text;
}

std::string longName(int kind, const char* otherwise) {
    const char* name = kind == NID_undef ? nullptr : OBJ_nid2ln(kind);
    return name ? name : otherwise;
}

std::string numberText(const ASN1_INTEGER* number) {
    const bool negative = ASN1_STRING_type(number) == V_ASN1_NEG_INTEGER;
    if (ASN1_STRING_length(number) > 4) return (negative ? " (Negative)" : "") + hex(number);
    int64_t value = 0;
    ASN1_INTEGER_get_int64(&value, number);
    char text[64];
    const char* sign = negative ? "-" : "";
    const auto size = static_cast<unsigned long>(std::abs(value));
    snprintf(text, sizeof text, "%s%lu (%s0x%lx)", sign, size, sign, size);
    return text;
}

} // namespace

class CertCopy {
public:
    explicit CertCopy(X509* certificate);

    int get(const Field& field, const char** text) const {
        const auto found = texts_.find(field);
        const bool is_there = found != texts_.end() && !found->second.empty();
        *text = is_there ? found->second.c_str() : nullptr;
        return is_there ? static_cast<int>(found->second.size()) : 0;
    }

private:
    void set(int kind, const std::string& text) { texts_[{kind}] = text; }
    void setPublicKey(X509* certificate);
    void setExtensions(const X509* certificate);
    void setName(X509_NAME* name, NameOf which);

    std::map<Field, std::string> texts_;
};

void CertCopyEnd::operator()(CertCopy* copy) const {
    delete copy;
}

CertCopyPtr createCertCopy(Key key) {
    const X509Object certificate = readCertificate(storedItem(key));
    CertCopyPtr copy(certificate ? new CertCopy(certificate.get()) : nullptr);
    ERR_clear_error();
    return copy;
}

CertCopy::CertCopy(X509* certificate) {
    char text[64];
    const long number = X509_get_version(certificate);
    snprintf(text, sizeof text, "%ld (0x%lx)", number + 1, number);
    set(version, text);
    set(serial_number, numberText(X509_get0_serialNumber(certificate)));
    const std::string signed_by = longName(X509_get_signature_nid(certificate), "UNKNOWN");
    set(algorithm, signed_by);
    set(valid_from, certificateDateText(X509_get0_notBefore(certificate)));
    set(valid_until, certificateDateText(X509_get0_notAfter(certificate)));
    setPublicKey(certificate);

    const ASN1_BIT_STRING *by_issuer, *by_subject, *signed_bits;
    X509_get0_uids(certificate, &by_issuer, &by_subject);
    if (by_issuer) set(issuer_id, hex(by_issuer));
    if (by_subject) set(subject_id, hex(by_subject));
    X509_get0_signature(&signed_bits, nullptr, certificate);
    constexpr int bytes_in_a_line = 18;
    set(signature, "Signature Algorithm: " + signed_by + hex(signed_bits, bytes_in_a_line));
    setExtensions(certificate);
    setName(X509_get_subject_name(certificate), name_of_subject);
    setName(X509_get_issuer_name(certificate), name_of_issuer);
}

void CertCopy::setPublicKey(X509* certificate) {
    const Print print;
    ASN1_OBJECT* kind = nullptr;
    X509_PUBKEY_get0_param(&kind, nullptr, nullptr, nullptr, X509_get_X509_PUBKEY(certificate));
    BIO_printf(print, "Public Key Algorithm: %s\n", longName(OBJ_obj2nid(kind), "UNKNOWN").c_str());
    const EVP_PKEY* key = X509_get0_pubkey(certificate);
    const int type = key ? EVP_PKEY_get_base_id(key) : NID_undef;
    if (type == EVP_PKEY_RSA)
        BIO_printf(print, "RSA Public Key: (%d bit)\n", EVP_PKEY_get_bits(key));
    else if (type == EVP_PKEY_DSA)
        BIO_printf(print, "DSA Public Key:\n");
    else
        BIO_printf(print, "Unknown Public Key:");
    if (type == EVP_PKEY_RSA || type == EVP_PKEY_DSA) EVP_PKEY_print_public(print, key, 0, nullptr);
    set(public_key, print.take());
}

void CertCopy::setExtensions(const X509* certificate) {
    int unknown = 0;
    for (int i = 0; i < X509_get_ext_count(certificate); ++i) {
        X509_EXTENSION* extension = X509_get_ext(certificate, i);
        const int kind = OBJ_obj2nid(X509_EXTENSION_get_object(extension));
        const bool is_known =
            std::find(std::begin(extensions), std::end(extensions), kind) != std::end(extensions);
        if (!is_known && unknown == most_unknown_extensions) continue;
        const Print print;
        if (!is_known) i2a_ASN1_OBJECT(print, X509_EXTENSION_get_object(extension));
        BIO_printf(print, ": %s\n", X509_EXTENSION_get_critical(extension) ? "critical" : "");
        constexpr int indent = 3;
        if (!X509V3_EXT_print(print, extension, 0, indent)) BIO_printf(print, "%*s", indent, "");
        texts_.try_emplace(is_known ? Field{kind} : Field{unknown_extension, unknown++}, print.take());
    }
}

// A text with a zero byte inside would be read as what stands before it; it stays empty.
static std::string textOf(const X509_NAME_ENTRY* entry) {
    unsigned char* utf8 = nullptr;
    const int length = ASN1_STRING_to_UTF8(&utf8, X509_NAME_ENTRY_get_data(entry));
    std::string text(reinterpret_cast<char*>(utf8), static_cast<size_t>(std::max(length, 0)));
    OPENSSL_free(utf8);
    return text.find('\0') == text.npos ? text : "";
}

void CertCopy::setName(X509_NAME* name, NameOf which) {
    std::map<int, int> count;
    for (int i = 0; i < X509_NAME_entry_count(name); ++i) {
        const X509_NAME_ENTRY* entry = X509_NAME_get_entry(name, i);
        const int kind = OBJ_obj2nid(X509_NAME_ENTRY_get_object(entry));
        const int n = count[kind]++;
        for (const int single : single_names)
            if (kind == single && n == 0) texts_[{kind, 0, which}] = textOf(entry);
        for (const auto& repeated : repeated_names)
            if (kind == repeated.kind && n < repeated.most) texts_[{kind, n, which}] = textOf(entry);
    }
}

// --------------------------------------------------------------------------------------------------------- the getters

static int get(const CertCopy* copy, const char** text, const Field& field, int most = 1) {
    *text = nullptr;
    const bool is_name = field.name == name_of_subject || field.name == name_of_issuer;
    if (!copy || field.n < 0 || field.n >= most || (field.name != -1 && !is_name)) return -1;
    return copy->get(field, text);
}

int getVersion(const CertCopy* copy, const char** text) {
    return get(copy, text, {version});
}
int getSerialNumber(const CertCopy* copy, const char** text) {
    return get(copy, text, {serial_number});
}
int getSignatureAlgorithm(const CertCopy* copy, const char** text) {
    return get(copy, text, {algorithm});
}
int getValidUTCStartDate(const CertCopy* copy, const char** text) {
    return get(copy, text, {valid_from});
}
int getValidUTCEndDate(const CertCopy* copy, const char** text) {
    return get(copy, text, {valid_until});
}
int getPublicKeyInfo(const CertCopy* copy, const char** text) {
    return get(copy, text, {public_key});
}
int getIssuerID(const CertCopy* copy, const char** text) {
    return get(copy, text, {issuer_id});
}
int getSubjectID(const CertCopy* copy, const char** text) {
    return get(copy, text, {subject_id});
}
int getSignature(const CertCopy* copy, const char** text) {
    return get(copy, text, {signature});
}

int getAuthKeyIdExt(const CertCopy* copy, const char** text) {
    return get(copy, text, {NID_authority_key_identifier});
}
int getSubjKeyIdExt(const CertCopy* copy, const char** text) {
    return get(copy, text, {NID_subject_key_identifier});
}
int getKeyUsageExt(const CertCopy* copy, const char** text) {
    return get(copy, text, {NID_key_usage});
}
int getPrivateKeyUsagePeriodExt(const CertCopy* copy, const char** text) {
    return get(copy, text, {NID_private_key_usage_period});
}
int getCertPoliciesExt(const CertCopy* copy, const char** text) {
    return get(copy, text, {NID_certificate_policies});
}
int getSubjAltNameExt(const CertCopy* copy, const char** text) {
    return get(copy, text, {NID_subject_alt_name});
}
int getIssuerAltNameExt(const CertCopy* copy, const char** text) {
    return get(copy, text, {NID_issuer_alt_name});
}
int getBasicConstraintsExt(const CertCopy* copy, const char** text) {
    return get(copy, text, {NID_basic_constraints});
}
int getPolicyConstraintsExt(const CertCopy* copy, const char** text) {
    return get(copy, text, {NID_policy_constraints});
}
int getExtendedKeyUsageExt(const CertCopy* copy, const char** text) {
    return get(copy, text, {NID_ext_key_usage});
}
int getCRLDistPointsExt(const CertCopy* copy, const char** text) {
    return get(copy, text, {NID_crl_distribution_points});
}
int getUnknownExt(const CertCopy* copy, const char** text, int n) {
    return get(copy, text, {unknown_extension, n}, most_unknown_extensions);
}

int getCommonName(const CertCopy* copy, const char** text, NameOf which) {
    return get(copy, text, {NID_commonName, 0, which});
}
int getEmail(const CertCopy* copy, const char** text, NameOf which) {
    return get(copy, text, {NID_pkcs9_emailAddress, 0, which});
}
int getSurname(const CertCopy* copy, const char** text, NameOf which) {
    return get(copy, text, {NID_surname, 0, which});
}
int getCountryOrRegion(const CertCopy* copy, const char** text, NameOf which) {
    return get(copy, text, {NID_countryName, 0, which});
}
int getStateOrProvince(const CertCopy* copy, const char** text, NameOf which) {
    return get(copy, text, {NID_stateOrProvinceName, 0, which});
}
int getCityOrLocality(const CertCopy* copy, const char** text, NameOf which) {
    return get(copy, text, {NID_localityName, 0, which});
}
int getOrganization(const CertCopy* copy, const char** text, NameOf which) {
    return get(copy, text, {NID_organizationName, 0, which});
}
int getTitle(const CertCopy* copy, const char** text, NameOf which) {
    return get(copy, text, {NID_title, 0, which});
}
int getGivenName(const CertCopy* copy, const char** text, NameOf which) {
    return get(copy, text, {NID_givenName, 0, which});
}
int getInitials(const CertCopy* copy, const char** text, NameOf which) {
    return get(copy, text, {NID_initials, 0, which});
}
int getDNQualifier(const CertCopy* copy, const char** text, NameOf which) {
    return get(copy, text, {NID_dnQualifier, 0, which});
}
int getOrganizationUnit(const CertCopy* copy, const char** text, NameOf which, int n) {
    return get(copy, text, {NID_organizationalUnitName, n, which}, 4);
}
int getDomainComponent(const CertCopy* copy, const char** text, NameOf which, int n) {
    return get(copy, text, {NID_domainComponent, n, which}, 4);
}
int getUnknownNameFields(const CertCopy* copy, const char** text, NameOf which, int n) {
    return get(copy, text, {unknown_name, n, which}, 5);
}

} // namespace vireo
