// The menu of the reduced print server, and what stands in place of a menu when nothing can be changed.

#include "frontpanel/common_rows.h"

namespace vireo {

namespace {

constexpr MenuPageFacts empty_print_page{text_menu_information, {}};
constexpr MenuRow reduced[] = {pageRow(empty_print_page), pageRow(reduced_tcp_page), link_row, empty_row,
                               empty_row};

constexpr MenuRow busy_row = choiceRow(text_menu_not_available, 0, not_available, {showNothing, changeNothing}),
                  testing_row =
                      choiceRow(text_menu_loopback_running, 0, test_running, {showNothing, stopTests});
constexpr MenuRow busy[] = {busy_row,  empty_row, empty_row, empty_row, empty_row,
                            empty_row, empty_row, empty_row, empty_row, empty_row};
constexpr MenuRow testing[] = {testing_row, empty_row, empty_row, empty_row, empty_row,
                               empty_row,   empty_row, empty_row, empty_row, empty_row};

} // namespace

const MenuPageFacts reduced_menu{text_menu_root, reduced}, busy_menu{text_menu_root, busy},
    testing_menu{text_menu_root, testing};

} // namespace vireo
