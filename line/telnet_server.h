#pragma once

// The telnet service: one administrator at a time, on TCP port 23.

namespace vireo {

int telnetShell_init(); // start-up only, before the second
int telnetShell_activate();

} // namespace vireo
