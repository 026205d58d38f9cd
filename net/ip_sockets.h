#pragma once

namespace vireo {

// Registers the families of IPv4 and IPv6. 0, or the family that was refused. Start-up only.
int ipSocketsInit();

} // namespace vireo
