#pragma once

// What managers of a NetWare network ask every station: who it is, whether packets reach it and come back, what it has counted. And
// the task that learns the numbers of the card's networks by asking for servers.

namespace vireo {

int nmnwStartup();        // answers, until the card is switched off: 0 or -1
int activeSenseStartup(); // asks until a number is known: 0 or -1

} // namespace vireo
