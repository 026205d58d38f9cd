#pragma once

// Keeps the resolver's parameters in step with the settings: name servers and domain of both families, and the
// search list.

#include "net/resolver/resolver.h"

namespace vireo {

int resolverCfgInit(); // starts the task "loamResCfg": 0 or -1

// The parameters that the settings ask for now.
ResolverParameters resolverParametersFromSettings();

} // namespace vireo
