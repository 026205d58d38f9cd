#pragma once

// Looks after the device's identity: makes the first key and certificate, renews a weak one, and does what front ends ask for
// (`SecurityRequest` in settings/certificates.h).

namespace vireo {

// Start-up only, after the secure storage. Creates the settings, and mends what an older firmware or a damaged flash left.
int vireoSecUtilsInit();

int vireoSecUtilsActv(); // starts the task

// Before the task starts: the restored configuration belongs to another device, so the card's own certificate does too.
void renewCertificateAtStart();

} // namespace vireo
