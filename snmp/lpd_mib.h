#pragma once

#include "snmp/mib_object.h"

namespace vireo {

extern const ObjectMib lpd_mib;

} // namespace vireo
