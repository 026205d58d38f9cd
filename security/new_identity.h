#pragma once

// How the device gets another identity: as a whole or not at all, also when the power fails.

#include "security/secure_storage.h"
#include "settings/certificates.h"

#include <string>

namespace vireo {

std::string stationAddressDigits(); // 12 of them, in upper case; "" when it cannot be read

// What the device says about itself when nobody has said anything else.
SubjectName defaultSubject();
std::string defaultValidFrom();  // the day before the firmware was built
std::string defaultValidUntil(); // five years after

// Puts key and certificate in the place of the old ones, forgets those of a request that goes on when `ends_request`, and tells
// everybody. False when there is no room or the flash failed: then nothing has changed.
bool replaceIdentity(const std::string& private_key, const std::string& certificate, bool ends_request);

// The card's own certificate, made by an older firmware in a way that browsers refuse today?
bool isOwnAndWeak(const std::string& certificate, const std::string& station_digits);

// What a certificate says of its owner, as far as there are fields for it.
struct CertificateOwner {
    SubjectName subject = {};
    std::string from, until;
};
CertificateOwner ownerOf(const std::string& certificate);

// The keys that tell about the certificate in force.
void publishIdentity();

} // namespace vireo
