#pragma once

// Printing by IPP 1.1 (RFC 8010 and 8011). The connections are the web server's (printsvc/ipp/link.h).

namespace vireo {

int AppIppInit();  // start-up only: the settings
int AppIppStart(); // the task "ipp"

} // namespace vireo
