#pragma once

// The maker's number among all makers: in SNMP objects, and in the identifier that the device shows to DHCPv6 servers. 32473
// is kept for documentation (RFC 5612); a maker builds with his own, -DVIREO_ENTERPRISE=NUMBER.

#include <cstdint>

#ifndef VIREO_ENTERPRISE
#define VIREO_ENTERPRISE 32473
#endif

#define VIREO_TEXT_OF(value) #value
#define VIREO_ENTERPRISE_TEXT(value) VIREO_TEXT_OF(value)
#define VIREO_ENTERPRISE_OID "1.3.6.1.4.1." VIREO_ENTERPRISE_TEXT(VIREO_ENTERPRISE)

namespace vireo {

inline constexpr uint32_t enterprise_number = VIREO_ENTERPRISE;

} // namespace vireo
