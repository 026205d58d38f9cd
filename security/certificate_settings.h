#pragma once

namespace vireo {

int createCertificateSettings(); // start-up only: the keys of settings/certificates.h

} // namespace vireo
