#pragma once

#include "settings/certificates.h"

namespace vireo {

int createCertificateSettings(); // start-up only: the keys of settings/certificates.h

// The read-only keys about the certificate in force.
void publishCertificateFacts(CertificateType type, int modulus_size);

void publishRequestResult(RequestResult result);

} // namespace vireo
