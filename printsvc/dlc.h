#pragma once

// Print jobs over DLC: a host connects to the card's hardware address, SAP 0xB4, sends its job and hangs up. One host at a time;
// calls of others go unanswered until he has finished, or has been silent for the idle timeout.

namespace vireo {

int llcAppKeys(); // start-up only: creates the settings
int llcAppInit(); // starts the task "tLlcApp"

} // namespace vireo
