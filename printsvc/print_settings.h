#pragma once

// The settings and counters that all print services share (settings/printing.h, printsvc/print_statistics.h). Start-up only: before
// the IPv4 manager starts. 0, or -1 when one of them failed: the others are there.

namespace vireo {

int createPrintSettings();

} // namespace vireo
