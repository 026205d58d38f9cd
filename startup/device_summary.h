#pragma once

// One place where the parts of the system that know neither printer link nor drivers find what they need of them: the
// printer's make and languages, the state and mode of the network port, its addresses. A task keeps the keys up to date.

#include "settings/device.h"

namespace vireo {

int vivodizInit(); // start-up only

} // namespace vireo
