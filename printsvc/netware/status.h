#pragma once

// How printing over NetWare goes. Management stations and people see other numbers, by which texts are found.

#include <cstdint>

namespace vireo {

enum NetwareStatus : uint32_t {
    netware_starts = 1,
    netware_runs = 4,
    netware_looks_for_server = 13,
    netware_server_not_found = 14,
    netware_no_such_object = 16,
    netware_wrong_password = 17, // or the server takes none in the clear
    netware_logged_in = 19,
    netware_no_answer = 21,
    netware_no_queue = 25,
    netware_exchange_failed = 27,
    netware_no_tree = 39, // there is no login to directory trees
};

uint32_t mapNovErrorCodes(uint32_t status);          // the number that is shown
const char* netwareStatusText(NetwareStatus status); // for the log

} // namespace vireo
