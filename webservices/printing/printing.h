#pragma once

// Printing over web services: at TCP port 3910 clients learn what the device is, make jobs, send documents, and subscribe to
// events. This product doesn't offer it: its switch stays off.

namespace vireo {

int initWebPrinting();   // settings and ports
int launchWebPrinting(); // the tasks

inline bool web_printing_is_held_off = true; // only tests say otherwise

} // namespace vireo
