#pragma once

// What the card says of itself, whichever way it is asked.

#include "webservices/discovery/messages.h"

namespace vireo {

const std::string& ownEndpoint(); // made by the first call
DeviceDetails ownDetails();
DiscoveryMessage ownMessage(DiscoverySays says); // the next one, to everybody and without details

// Each change of what the card says of itself gives it a higher version, also after a restart: clients then ask anew.
void beginCountOfChanges(); // start-up only
void countOwnChange();

} // namespace vireo
