#pragma once

// The card as a numbered remote printer of a NetWare print server, which pushes jobs to it over SPX.

namespace vireo {

int remotePrinterInit(); // 0 or -1
int AppRPrinterStart();

} // namespace vireo
