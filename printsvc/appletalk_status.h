#pragma once

#include <string>

namespace vireo {

// What AppleTalk clients show of a printer of the card, as in "status: PrinterError: out of paper".
std::string appleTalkStatus(int printer, bool has_client);

} // namespace vireo
