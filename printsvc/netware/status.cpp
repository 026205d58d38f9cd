#include "printsvc/netware/status.h"

#include "printsvc/netware/ciphers.h"
#include "settings/netware.h"

#include <algorithm>
#include <iterator>

namespace vireo {

uint32_t mapNovErrorCodes(uint32_t status) {
    constexpr uint32_t senses_networks = 41, is_ready = 240;
    constexpr struct {
        uint8_t status, shown;
    } codes[] = {{1, 22},  {6, 241},  {7, 23},  {8, 29},   {9, 27},  {10, 26}, {12, 131}, {13, 241},
                 {14, 23}, {16, 28},  {17, 24}, {20, 131}, {21, 34}, {22, 31}, {23, 32},  {24, 33},
                 {25, 35}, {26, 241}, {27, 38}, {29, 30},  {30, 36}, {31, 37}, {38, 42},  {39, 43},
                 {40, 44}, {41, 45},  {42, 46}, {43, 62},  {44, 47}, {45, 63}, {46, 48},  {47, 49},
                 {49, 51}, {50, 52},  {51, 53}, {56, 58},  {57, 59}, {58, 60}, {59, 61}};
    if (status == netware_runs)
        return key_ipx_sensing_rests.find().value_or(false) && key_ipx_state.find() != ipx_known
                   ? senses_networks
                   : is_ready;
    const auto* found = std::find_if(std::begin(codes), std::end(codes),
                                     [status](const auto& each) { return each.status == status; });
    return found == std::end(codes) ? 0 : found->shown;
}

const char* netwareStatusText(NetwareStatus status) {
    switch (status) {
    case netware_server_not_found:
        return "nobody on the network knows it";
    case netware_no_such_object:
        return "it has no print server of this unit's name";
    case netware_wrong_password:
        return netware_ciphers ? "it refuses the print server's password"
                               : "it refuses the login without a password";
    case netware_refused:
        return "it refuses the login, or wants signed packets";
    case netware_password_not_changed:
        return "it refuses the print server's new password";
    case netware_no_answer:
        return "it does not answer";
    case netware_no_queue:
        return "it has no queue for this print server";
    case netware_exchange_failed:
        return "the connection was lost";
    case netware_no_room:
        return "it has more servers than the card can serve";
    case netware_no_tree:
        return "there is no login to it";
    case netware_not_authenticated:
        return "one of its servers does not believe who the card is";
    case netware_tree_password_not_changed:
        return "it refuses the print server's new password";
    case netware_server_has_no_key:
        return "a public key is missing";
    case netware_name_not_found:
    case netware_server_has_no_name:
        return "it does not find one of its names";
    case netware_not_in_tree:
        return "it has no print server of this card's name";
    case netware_no_printers:
        return "it has no printer for this print server";
    case netware_printer_has_no_queue:
        return "a printer has no queue";
    case netware_printer_not_found:
        return "a printer is not in it";
    case netware_tree_not_found:
        return "nobody on the network knows it";
    case netware_not_licensed:
        return "one of its servers has no licence left";
    default:
        return "ready";
    }
}

} // namespace vireo
