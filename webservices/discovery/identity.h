#pragma once

// What the card says of itself, whichever way it is asked.

#include "datastore/key.h"
#include "webservices/discovery/messages.h"

namespace vireo {

struct StationAddress {
    uint32_t length;
    uint8_t bytes[8];
};
StationAddress stationAddress(Key record); // zeros when there is none

std::string newIdentifier();      // "uuid:" and so on
const std::string& ownEndpoint(); // made by the first call
DeviceDetails ownDetails();
DiscoveryMessage ownMessage(DiscoverySays says); // the next one, to everybody and without details

} // namespace vireo
