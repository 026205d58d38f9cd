#pragma once

// How printing over NetWare goes. Management stations and people see other numbers, by which texts are found.

#include <cstdint>

namespace vireo {

enum NetwareStatus : uint32_t {
    netware_starts = 1,
    netware_runs = 4,
    netware_remote_printer_off = 6,
    netware_no_print_server = 7, // these are the remote printer's
    netware_print_server_failed = 8,
    netware_printer_in_use = 9,
    netware_printer_refused = 10,
    netware_is_remote_printer = 11,
    netware_looks_for_server = 13,
    netware_server_not_found = 14,
    netware_no_such_object = 16,
    netware_wrong_password = 17, // or the server takes none in the clear
    netware_logged_in = 19,
    netware_no_answer = 21,
    netware_refused = 23, // for another reason, or it wants its packets signed and the card cannot
    netware_password_not_changed = 24,
    netware_no_queue = 25,
    netware_exchange_failed = 27,
    netware_no_connection = 29,
    netware_print_server_left = 30,
    netware_connection_lost = 31,
    netware_no_room = 38, // for another server of the tree
    netware_no_tree = 39, // the tree refuses the login, or the card knows none
    netware_not_authenticated = 40,
    netware_tree_password_not_changed = 41,
    netware_server_has_no_key = 43,
    netware_name_not_found = 44,
    netware_server_has_no_name = 45,
    netware_not_in_tree = 46, // the print server
    netware_no_printers = 47, // that the tree knows for it
    netware_printer_has_no_queue = 49,
    netware_printer_not_found = 50,
    netware_tree_not_found = 56,
    netware_not_licensed = 57,
};

uint32_t mapNovErrorCodes(uint32_t status);          // the number that is shown
const char* netwareStatusText(NetwareStatus status); // for the log

} // namespace vireo
