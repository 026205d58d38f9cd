#pragma once

// 802.1X: the card logs in to a switch that guards its ports. One task speaks with the switch and opens or shuts the card's own
// port. With 802.1X off it just opens the port, as soon as there is a link.
//
// The pieces know nothing of each other: `Supplicant` is the protocol's state machine, `EapMethod` a way to prove who the card is,
// `PortGuard` decides about the port. This task carries between them, the settings and the wire.

namespace vireo {

int dot1xInit();     // start-up only: creates the settings
int dot1xActivate(); // starts the task

} // namespace vireo
