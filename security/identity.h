#pragma once

// Makes what the device proves itself with. All in DER but for the request, and "" when it cannot be made.

#include "settings/certificates.h"

#include <string>

namespace vireo {

// Takes a tenth of a second or more, during which the card goes on.
std::string makeRsaKey(int bits);

// `from` and `until` are texts as in `key_valid_from`.
std::string makeSelfSignedCertificate(const std::string& private_key, const SubjectName& subject,
                                      const std::string& from, const std::string& until, SignatureHash hash);

// For a CA to sign, in PEM.
std::string makeCertificateRequest(const std::string& private_key, const SubjectName& subject,
                                   SignatureHash hash);

} // namespace vireo
