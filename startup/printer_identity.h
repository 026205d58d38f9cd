#pragma once

namespace vireo {

// Asks the printer for its serial number and makes of it, with its model, the user class that the device tells
// DHCP servers (settings/dhcp.h). Waits for the printer. False when it does not answer.
bool makeDhcpUserClass();

} // namespace vireo
