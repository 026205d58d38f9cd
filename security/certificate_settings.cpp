#include "security/certificate_settings.h"

#include "datastore/settings.h"
#include "platform/bytes.h"
#include "security/sec_utils.h"
#include "settings/certificates.h"

#include <cstring>

namespace vireo {

namespace {

// The newest library has no SSL 3.0 any more, so the bit means nothing, whoever still writes it.
int setTlsVersions(void* context, const void* value, Key key, int length, int index) {
    const uint32_t versions = SettingValue(key, value).word() & ~uint32_t{tls_ssl3};
    return dmSetDefault(context, &versions, key, length, index);
}

bool isRsaKeySize(const SettingValue& value) {
    return value.word() == 1024 || value.word() == 2048;
}

constexpr ValueName strengths[] = {
    {"LOW", cipher_strength_low}, {"MEDIUM", cipher_strength_medium}, {"HIGH", cipher_strength_high}};
constexpr ValueName hashes[] = {{"SHA1", hash_sha1},
                                {"SHA224", hash_sha224},
                                {"SHA256", hash_sha256},
                                {"SHA384", hash_sha384},
                                {"SHA512", hash_sha512}};

constexpr SettingFacts settings[] = {
    {.key = key_cipher_strength, .most = cipher_strength_high, .names = strengths},
    {.key = key_tls_versions,
     .initial = tls_1_0 | tls_1_1 | tls_1_2,
     .least = tls_1_0,
     .most = 15,
     .set = setTlsVersions},
    {.key = key_legacy_renegotiation, .initial = 1},
    {.key = key_tls_hardware},
    {.key = key_proxy_loopback_only, .initial = 1},
    {.key = key_date_check, .most = dates_never},
    {.key = key_ca_is_intermediate},
    {.key = key_can_export_private_key},
    {.key = key_rsa_key_size, .initial = 2048, .accepts = isRsaKeySize},
    {.key = key_signature_hash, .initial = hash_sha256, .most = hash_sha512, .names = hashes},
};

} // namespace

int createCertificateSettings() {
    return keepSettings(settings);
}

} // namespace vireo
