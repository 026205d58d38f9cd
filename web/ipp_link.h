#pragma once

// IPP's place on the web server: under "/ipp" on every port, and on port 631. Each request gets a channel to the task "ipp"
// (printsvc/ipp/link.h). Its body goes there piece by piece; then the client waits for the answer, which comes when his job is printed.

namespace vireo {

int initIppLink(); // start-up only, before the web server starts: 0

} // namespace vireo
