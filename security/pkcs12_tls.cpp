#include "board/kernel/kernel.h"
#include "security/certificates_tls.h"
#include "security/sec_utils.h"

#include <openssl/pkcs12.h>
#include <openssl/provider.h>
#include <openssl/rsa.h>
#include <vector>

namespace vireo {

namespace {

// A file says itself how often its password is hashed. A million rounds take a tenth of a second.
constexpr long most_rounds = 1'000'000;
constexpr int most_parts = 8;

using FileObject = LibraryObject<PKCS12, PKCS12_free>;
using SafeObject = LibraryObject<PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free>;

void freeSafes(STACK_OF(PKCS7) * safes) {
    sk_PKCS7_pop_free(safes, PKCS7_free);
}
void freeBags(STACK_OF(PKCS12_SAFEBAG) * bags) {
    sk_PKCS12_SAFEBAG_pop_free(bags, PKCS12_SAFEBAG_free);
}
using Safes = LibraryObject<STACK_OF(PKCS7), freeSafes>;
using Bags = LibraryObject<STACK_OF(PKCS12_SAFEBAG), freeBags>;

template<class T>
using Decode = T* (*)(T**, const unsigned char**, long);

// The rounds that an encryption's parameters ask for; too many when they cannot be read.
long roundsOf(const X509_ALGOR* algorithm) {
    const ASN1_OBJECT* kind;
    int type;
    const void* value;
    X509_ALGOR_get0(&kind, &type, &value, algorithm);
    const auto* sequence = static_cast<const ASN1_STRING*>(value);
    if (type != V_ASN1_SEQUENCE || !sequence) return most_rounds + 1;
    const unsigned char* bytes = ASN1_STRING_get0_data(sequence);
    const long length = ASN1_STRING_length(sequence);
    if (OBJ_obj2nid(kind) == NID_pbes2) {
        const LibraryObject<PBE2PARAM, PBE2PARAM_free> scheme(d2i_PBE2PARAM(nullptr, &bytes, length));
        return scheme ? roundsOf(scheme->keyfunc) : most_rounds + 1;
    }
    const ASN1_INTEGER* rounds = nullptr;
    const LibraryObject<PBKDF2PARAM, PBKDF2PARAM_free> newer(
        OBJ_obj2nid(kind) == NID_id_pbkdf2 ? d2i_PBKDF2PARAM(nullptr, &bytes, length) : nullptr);
    const LibraryObject<PBEPARAM, PBEPARAM_free> older(newer ? nullptr : d2i_PBEPARAM(nullptr, &bytes, length));
    if (newer) rounds = newer->iter;
    if (older) rounds = older->iter;
    int64_t count = most_rounds + 1;
    if (!rounds || ASN1_INTEGER_get_int64(&count, rounds) != 1 || count < 0) return most_rounds + 1;
    return static_cast<long>(std::min<int64_t>(count, most_rounds + 1));
}

bool isModest(const PKCS12* file, STACK_OF(PKCS7) * safes) {
    const ASN1_INTEGER* rounds = nullptr;
    PKCS12_get0_mac(nullptr, nullptr, nullptr, &rounds, file);
    if (rounds && (ASN1_INTEGER_get(rounds) < 0 || ASN1_INTEGER_get(rounds) > most_rounds)) return false;
    if (sk_PKCS7_num(safes) > most_parts) return false;
    for (int i = 0; i < sk_PKCS7_num(safes); ++i) {
        const PKCS7* safe = sk_PKCS7_value(safes, i);
        if (PKCS7_type_is_encrypted(safe) && roundsOf(safe->d.encrypted->enc_data->algorithm) > most_rounds)
            return false;
    }
    return true;
}

class Reader {
public:
    Reader(std::string_view password) : password_(password) {}

    Pkcs12Result read(std::string_view der);

    KeyObject key;
    std::vector<X509Object> certificates;

private:
    bool readBag(const PKCS12_SAFEBAG* bag); // false: it asks for too much
    int length() const { return static_cast<int>(password_.size()); }

    const std::string password_;
};

// The first key counts. A second one would be decrypted for nothing.
bool Reader::readBag(const PKCS12_SAFEBAG* bag) {
    switch (PKCS12_SAFEBAG_get_nid(bag)) {
    case NID_keyBag:
        if (!key) key.reset(EVP_PKCS82PKEY(PKCS12_SAFEBAG_get0_p8inf(bag)));
        return true;
    case NID_pkcs8ShroudedKeyBag: {
        const X509_ALGOR* algorithm;
        X509_SIG_get0(PKCS12_SAFEBAG_get0_pkcs8(bag), &algorithm, nullptr);
        if (roundsOf(algorithm) > most_rounds) return false;
        if (key) return true;
        const SafeObject plain(PKCS12_decrypt_skey(bag, password_.c_str(), length()));
        if (plain) key.reset(EVP_PKCS82PKEY(plain.get()));
        return true;
    }
    case NID_certBag:
        if (PKCS12_SAFEBAG_get_bag_nid(bag) == NID_x509Certificate)
            if (X509* certificate = PKCS12_SAFEBAG_get1_cert(bag)) certificates.emplace_back(certificate);
        return true;
    default:
        return true;
    }
}

Pkcs12Result Reader::read(std::string_view der) {
    const auto* bytes = reinterpret_cast<const unsigned char*>(der.data());
    const FileObject file(d2i_PKCS12(nullptr, &bytes, static_cast<long>(der.size())));
    const Safes safes(file ? PKCS12_unpack_authsafes(file.get()) : nullptr);
    if (!safes || !isModest(file.get(), safes.get())) return pkcs12_no_pkcs12;
    if (PKCS12_mac_present(file.get()) && PKCS12_verify_mac(file.get(), password_.c_str(), length()) != 1 &&
        !(password_.empty() && PKCS12_verify_mac(file.get(), nullptr, 0) == 1))
        return pkcs12_wrong_password;
    for (int i = 0; i < sk_PKCS7_num(safes.get()); ++i) {
        PKCS7* safe = sk_PKCS7_value(safes.get(), i);
        const Bags bags(PKCS7_type_is_encrypted(safe)
                            ? PKCS12_unpack_p7encdata(safe, password_.c_str(), length())
                        : PKCS7_type_is_data(safe) ? PKCS12_unpack_p7data(safe)
                                                   : nullptr);
        if (!bags && PKCS7_type_is_encrypted(safe)) return pkcs12_wrong_password;
        for (int bag = 0; bag < sk_PKCS12_SAFEBAG_num(bags.get()); ++bag)
            if (!readBag(sk_PKCS12_SAFEBAG_value(bags.get(), bag))) return pkcs12_no_pkcs12;
    }
    return pkcs12_good;
}

// Many programs still write files with ciphers that the library keeps apart today.
void loadOldCiphers() {
    static const bool loaded = OSSL_PROVIDER_load(nullptr, "default") && OSSL_PROVIDER_load(nullptr, "legacy");
    (void)loaded; // without them such a file counts as one with a wrong password
}

Pkcs12Result convert(std::string_view file, std::string_view password, std::string* private_key,
                     std::string* certificate) {
    loadOldCiphers();
    Reader reader(password);
    if (const Pkcs12Result result = reader.read(file)) return result;
    if (!reader.key) return pkcs12_no_key;
    if (EVP_PKEY_get_base_id(reader.key.get()) != EVP_PKEY_RSA) return pkcs12_no_rsa_key;
    const int bits = EVP_PKEY_get_bits(reader.key.get());
    if (bits < 1024 || bits > 4096) return pkcs12_key_size;
    for (const X509Object& each : reader.certificates) {
        if (X509_check_private_key(each.get(), reader.key.get()) != 1) continue;
        *private_key = toDer(i2d_PrivateKey, reader.key.get());
        *certificate = toDer(i2d_X509, each.get());
        return private_key->empty() || certificate->empty() ? pkcs12_no_room : pkcs12_good;
    }
    return reader.certificates.empty() ? pkcs12_no_certificate : pkcs12_no_match;
}

} // namespace

Pkcs12Result secUtils_convertFromPKCS12(std::string_view file, std::string_view password,
                                        std::string* private_key, std::string* certificate) {
    Pkcs12Result result;
    kernel::outside([&] {
        result = convert(file, password, private_key, certificate);
        ERR_clear_error();
    });
    return result;
}

std::string secUtils_convertASN1ToPKCS12(std::string_view certificate, std::string_view private_key,
                                         std::string_view password) {
    const X509Object read_certificate = readCertificate(certificate);
    const KeyObject key = readPrivateKey(private_key);
    if (!read_certificate || !key) return "";
    std::string der;
    kernel::outside([&] {
        const FileObject file(PKCS12_create(std::string(password).c_str(), nullptr, key.get(),
                                            read_certificate.get(), nullptr, 0, 0, 0, 0, 0));
        der = toDer(i2d_PKCS12, file.get());
        ERR_clear_error();
    });
    return der;
}

} // namespace vireo
