#pragma once

// The network port in the data store: creates the keys of settings/network_port.h over the loaded driver. Start-up calls these around
// the loading of a driver, so that the driver can report its state from its first step on. All return 0.

#include "net/drivers/mux.h"

namespace vireo {

inline constexpr int network_type_ethernet = 3, network_type_wireless = 12;

int initFpDm();                          // before everything else; later calls do nothing
int createFpDmStartupObjects(int count); // before a driver is loaded: type, warning and state of the port
int createFpEnetDmObjects();      // before a driver is loaded: media and address settings, Ethernet counters
int createFpDmObjects(int count); // after one was loaded: its name, addresses and counters; once

// What the loaded devices are reached by: requests to the port go to the device of the row.
int addFpCookieListObjs(EndObject* device, int network_type, int row);
EndObject* getFpCookieListObjs(int row); // null when none was loaded there

// Reads the driver's counters anew. -1 when there is no driver.
int getMacStats(int row);

} // namespace vireo
