#pragma once

// The names of the modules that report (see also `qvLogModuleRegister` in datastore/log/log.h).

#include "datastore/log/log.h"

namespace vireo {

inline constexpr int error_module_registered = 0x03150001;

// Gives a module of a fixed id its name of up to 18 characters, under which its reports appear. 0, or -1 with `errno`
// error_module_registered for an id (but 0) that has a name.
int lmcRegister(uint32_t id, const char* name, ModuleTest self_test = nullptr, uint32_t flags = 0);

const char* nameOfLogModule(uint32_t id); // null when it has none

} // namespace vireo
