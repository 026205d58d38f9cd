#pragma once

// What certificates and keys say, in DER.

#include <cstdint>
#include <string>
#include <string_view>

namespace vireo {

bool isCertificate(std::string_view der); // exactly one, with nothing behind it
bool isPrivateKey(std::string_view der);
bool certificateMatches(std::string_view certificate, std::string_view private_key);
std::string sha1FingerPrint(std::string_view der); // 40 hexadecimal digits; "" when the library fails

// A CA of the kind that the settings ask for: a root, or an intermediate one.
bool isTrustworthyCa(std::string_view der, bool intermediate);

// At a time in seconds since 1970: 0, or why not, as in `CertificateDates` (security/sec_utils.h).
int checkCertificateDates(std::string_view certificate, int64_t now);

} // namespace vireo
