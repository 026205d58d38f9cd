#pragma once

// The card's most important network settings, kept in the memory of the printer that holds it. A card that takes another one's place
// in a printer takes over its address and name. It restores them once, while it starts; afterwards it keeps the printer's copy up to
// date, but for the first 15 minutes only, since that memory wears.

namespace vireo {

void restoreStationAddress(); // start-up only, once the port has its keys and before others read its address
void doZTISaveRestore();      // the rest, once the settings exist
void doZTISaveRestoreDeferred(); // when all services are started: what was restored is stored, and the copy becomes this card's

// Once after a start: whether the settings come from another card, whose certificate does not fit this one.
bool zsrCheckCertFixup();

} // namespace vireo
