#pragma once

// IPP's place on the web server: under "/ipp" on every port, and on port 631.

namespace vireo {

int initIppLink(); // start-up only, before the web server starts: 0

} // namespace vireo
