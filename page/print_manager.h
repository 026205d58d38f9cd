#pragma once

// Prints the card's pages when somebody asks for them (settings/printed_pages.h).

namespace vireo {

int cfgPrintMgrAppInit(); // start-up only: creates the settings and starts the task

} // namespace vireo
