#pragma once

// How well the device is protected, for /security_status.html and the security wizard.

#include "web/named_values.h"

#include <cstdint>

namespace vireo {

// Predicates of the settings in force
bool isSnmpv1v2RW();
bool isSnmpv1v2ReadOnly();
bool isSnmpv3Enabled();

std::string getCurrentSecurityStatus(http::EwsContext* context); // "Basic"
NamedValues securityLines(http::EwsContext* context);
NamedValues certificateStatusLines(http::EwsContext* context);

std::string tlsVersionsText(uint32_t versions); // "TLS 1.1, TLS 1.2"
std::string strengthText(http::EwsContext* context, uint32_t strength);
std::string dot1xMethodsText(http::EwsContext* context, uint32_t methods); // "802.1x [EAP-TLS]"

} // namespace vireo
