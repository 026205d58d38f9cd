#pragma once

// What the log reaches beyond the data store when a task has failed: the printer, the network, the texts in the user's language.
// They stand above it, so start-up binds them. What is not bound is left out.

#include <cstdint>

namespace vireo {

struct PageFormat {
    bool pcl = false, pjl = false; // what the printer understands; without PCL it gets plain text
    int language = 0;              // the panel's
};

struct LogOutlets {
    PageFormat (*page_format)() = nullptr;
    int (*print_page)(const char* text, int length) = nullptr; // 0, or -1 when the printer takes none
    void (*tell_printer)(int error, int mode) = nullptr;       // after a while; may stop the card
    void (*send_datagram)(const char* text, int length) = nullptr;
    void (*show_interfaces)() = nullptr; // these three print to the task's standard output
    void (*show_data_pool)() = nullptr;
    void (*show_system_pool)() = nullptr;
    const char* (*text)(int number, int language) = nullptr;
};
void setLogOutlets(const LogOutlets& outlets);
const LogOutlets& logOutlets();

} // namespace vireo
