#include "security/certificate_settings.h"

#include "datastore/nm.h"
#include "datastore/setting_facts.h"
#include "security/new_identity.h"
#include "security/sec_utils.h"

#include <cstring>
#include <utility>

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

// Fields that end where they should, and a name at least.
bool isSubject(const SettingValue& value) {
    SubjectName subject;
    std::memcpy(&subject, value.data(), sizeof subject);
    const auto ends = [](const auto& field) { return memchr(field, 0, sizeof field) != nullptr; };
    const size_t country = strnlen(subject.country, sizeof subject.country);
    return subject.common_name[0] && ends(subject.common_name) && ends(subject.organisation) &&
           ends(subject.third_unit) && ends(subject.first_unit) && ends(subject.second_unit) &&
           ends(subject.locality) && ends(subject.state) && (country == 0 || country == 2);
}

bool isDate(const SettingValue& value) {
    return secUtils_strTimeToInt(value.text()).has_value();
}

bool isRequest(const SettingValue& value) {
    SecurityRequest request;
    std::memcpy(&request, value.data(), sizeof request);
    return request.type <= SecurityRequest::delete_ca && !key_request_in_progress.get();
}

int setRequest(void* context, const void* value, Key key, int length, int index) {
    SecurityRequest request;
    std::memcpy(&request, value, sizeof request);
    if (request.type != SecurityRequest::none) {
        key_request_in_progress.set(true);
        publishRequestResult(request_in_progress);
    }
    return dmSetDefault(context, value, key, length, index);
}

std::string subjectBytes() {
    const SubjectName subject = defaultSubject();
    return {reinterpret_cast<const char*>(&subject), sizeof subject};
}

constexpr int date_size = 21, request_size = 4096;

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
    {.key = key_certificate_state, .most = certificate_installed},
    {.key = key_waits_for_certificate},
    {.key = key_request_in_progress},
    {.key = key_security_request, .size = sizeof(SecurityRequest), .accepts = isRequest, .set = setRequest},
    {.key = key_certificate_request, .size = request_size, .initial_bytes = {"", 1}},
    {.key = key_subject, .size = sizeof(SubjectName), .make_initial = subjectBytes, .accepts = isSubject},
    {.key = key_new_subject, .size = sizeof(SubjectName), .make_initial = subjectBytes, .accepts = isSubject},
    {.key = key_valid_from, .size = date_size, .make_initial = defaultValidFrom, .accepts = isDate},
    {.key = key_valid_until, .size = date_size, .make_initial = defaultValidUntil, .accepts = isDate},
    {.key = key_new_valid_from, .size = date_size, .make_initial = defaultValidFrom, .accepts = isDate},
    {.key = key_new_valid_until, .size = date_size, .make_initial = defaultValidUntil, .accepts = isDate},
    {.key = key_replaced_ca_fingerprint, .size = 41, .initial_bytes = {"", 1}},
};

// What others only read.
struct ReadOnly {
    Key key;
    uint32_t value;
} certificate_type{key_certificate_type, 0}, modulus_size{key_modulus_size, 0},
    request_result{key_request_result, 0};

void publish(ReadOnly& shown, uint32_t value) {
    if (std::exchange(shown.value, value) != value) nmThrow(shown.key, 0, value);
}

// Older firmware kept these, and saved them.
void forgetOldSettings() {
    for (const Key key : {0xA9430003, 0xA8430012, 0xA843000C, 0xA9430021})
        if (dmKeepUniCode(key, "", 1, 4096) == 0) dmDestroy(key);
    for (const Key key : {0x98430014, 0x98430015})
        if (dmKeepString(key, "", 4096) == 0) dmDestroy(key);
    if (dmKeepStruct(0x90430013, "", 1) == 0) dmDestroy(0x90430013);
}

} // namespace

int createCertificateSettings() {
    forgetOldSettings();
    int result = keepSettings(settings);
    for (ReadOnly* shown : {&certificate_type, &modulus_size, &request_result})
        if (dmCreateUint32(shown->key, dmGetDefault, nullptr, nullptr, 0, &shown->value) != 0) result = -1;
    return result;
}

void publishCertificateFacts(CertificateType type, int size) {
    publish(certificate_type, type);
    publish(modulus_size, static_cast<uint32_t>(size));
}

void publishRequestResult(RequestResult result) {
    publish(request_result, result);
}

} // namespace vireo
