#pragma once

// The locally administered address (LAA): a station address that a person gave the device in place of the factory's. The port
// takes it when the driver restarts; until then the one before counts for everybody who is connected.

#include "datastore/dm.h"
#include "net/drivers/port_control.h"

namespace vireo {

// Of the key `key_mac_address`: a locally administered address of one station, or ff:ff:ff:ff:ff:ff for none.
int validateFpLaaMacAddress(Key key, const void* address);
int setFpLaaMacAddress(void* context, const void* address, Key key, int length, int index);
int getFpLaaMacAddress(void* context, void* address, Key key, int size, int index);

// Restarts the driver in 30 seconds, so that whoever changes several settings restarts it once; the fourth request in that time
// does it at once. Does not wait. 0.
int fpProcessLAARestart(PortControl& port);

} // namespace vireo
