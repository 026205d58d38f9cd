#pragma once

// The device's own rules, which are tried before those of administrators: they keep the device reachable, and let pass what the
// network itself lives on.

#include "datastore/tm.h"

namespace vireo {

void createHighLevelServices(); // start-up only

// Makes the rules anew from the settings in the session, or from the stored ones. False when something could not be written.
bool pmUpdateHiLvlRules(TmSession session);

} // namespace vireo
