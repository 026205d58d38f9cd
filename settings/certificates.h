#pragma once

// Keys, certificates and TLS. The keys and certificates themselves lie in the secure storage (security/secure_storage.h).

#include "settings/setting.h"

namespace vireo {

// ------------------------------------------------------------------------------------------- how the device speaks TLS

enum CipherStrength : uint32_t { cipher_strength_low, cipher_strength_medium, cipher_strength_high };
inline constexpr Setting<CipherStrength> key_cipher_strength{0x88430008};

enum TlsVersions : uint32_t { tls_ssl3 = 1, tls_1_0 = 2, tls_1_1 = 4, tls_1_2 = 8 }; // bits
inline constexpr Setting<uint32_t> key_tls_versions{0x88430051};

inline constexpr Setting<bool> key_legacy_renegotiation{0x8843004F}; // with peers that know only the unsafe way
inline constexpr Setting<bool> key_tls_hardware{0x8843001A};         // nothing here has any
inline constexpr Setting<bool> key_proxy_loopback_only{0x88430028}; // the TLS proxy is for the card's own tasks

// ------------------------------------------------------------------------------------------ whom the device trusts

enum DateCheck : uint32_t { dates_when_known, dates_always, dates_never }; // is the printer's clock needed?
inline constexpr Setting<DateCheck> key_date_check{0x88430030};

inline constexpr Setting<bool> key_ca_is_intermediate{0x88430032}; // the trusted CA ends chains but is no root

// ------------------------------------------------------------------------------------------ who the device is

enum CertificateType : uint32_t { certificate_none, certificate_self_signed, certificate_from_ca };
inline constexpr Setting<CertificateType> key_certificate_type{0x08430016}; // read-only
inline constexpr Setting<uint32_t> key_modulus_size{0x08430022}; // of the device's key, in bytes; read-only
inline constexpr Setting<bool> key_can_export_private_key{0x89430029};

struct SubjectName {                                        // zero-terminated texts
    char common_name[65], organisation[65], third_unit[65]; // several organisations stand between semicolons
    char first_unit[13];                                    // the station address
    char second_unit[8];                                    // the product's number
    char locality[129], state[129], country[3];
};
static_assert(sizeof(SubjectName) == 477);
inline constexpr Setting<SubjectName> key_subject{0x1043000D}, key_new_subject{0x10430010};

// "2026-12-23 00:00 UTC"
inline constexpr Setting<std::string> key_valid_from{0x18430009}, key_valid_until{0x1843000A};
inline constexpr Setting<std::string> key_new_valid_from{0x1843000E}, key_new_valid_until{0x1843000F};

// ---------------------------------------------------------------------------------------- requests for a new identity

inline constexpr Setting<uint32_t> key_rsa_key_size{0x88430031}; // 1024 or 2048 bits

enum SignatureHash : uint32_t { hash_sha1, hash_sha224, hash_sha256, hash_sha384, hash_sha512 };
inline constexpr Setting<SignatureHash> key_signature_hash{0x88430050};

// What a front end writes when all that the request needs is in place. It watches the result from then on.
struct SecurityRequest {
    enum Type : uint32_t {
        none,
        make_self_signed,    // from the new subject and dates
        make_request,        // text for a CA, from the new subject
        install_certificate, // the CA's answer, in `key_new_certificate`
        import_identity,     // in `key_new_private_key` and `key_new_certificate`
        install_ca,          // it lies in `key_trusted_ca` already
        delete_ca
    };
    Type type;
    uint32_t argument; // 0
};
inline constexpr Setting<SecurityRequest> key_security_request{0x10430017};
inline constexpr Setting<bool> key_request_in_progress{0x08430011}; // another one is refused meanwhile

enum RequestResult : uint32_t { request_idle, request_in_progress, request_done, request_failed };
inline constexpr Setting<RequestResult> key_request_result{0x08430018}; // read-only

enum CertificateState : uint32_t { no_request, certificate_busy, request_outstanding, certificate_installed };
inline constexpr Setting<CertificateState> key_certificate_state{0x88430001};
inline constexpr Setting<bool> key_waits_for_certificate{0x89430004}; // a CA has to answer the request below
inline constexpr Key key_certificate_request = 0x2843000B; // text in PEM; a zero byte when there is none

// ------------------------------------------------------------------------------------------------------ the stored items

// Keys and certificates in DER, a zero byte when there is none. The device's certificate must be for its private key, so that is
// written first. At most 16,347 bytes, and together what fits the storage.
inline constexpr Key key_device_private_key = 0x68430005, key_device_certificate = 0x68430023;
inline constexpr Key key_new_private_key = 0x68430007,
                     key_new_certificate = 0x68430024; // of a request that goes on
inline constexpr Key key_trusted_ca = 0x68430025;
inline constexpr Key key_replaced_ca_fingerprint = 0x2843001B; // SHA-1 in 40 hex digits, of the one before
inline constexpr Setting<uint32_t> key_secure_storage_address{0x08430026},
    key_secure_storage_length{0x08430027}; // read-only

} // namespace vireo
