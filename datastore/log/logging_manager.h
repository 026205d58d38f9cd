#pragma once

// What the card does when a task fails. Reports (datastore/log/log.h) are kept here; the one that stops its task, and a task that
// crashes, wake the panic task "tTolvek". It writes a full diagnostic page and a short one, prints the one that the error
// behaviour asks for, sends the last error to 224.0.1.60 port 6666, and tells the printer. The other tasks go on until the
// printer link stops, 90 seconds later.
//
// The full page is collected through the device "/dev/lm", which one task at a time can open.

#include "datastore/log/log_record.h"
#include "settings/key.h"

namespace vireo {

inline constexpr Key cKeyLmErrorBehavior = 0x89310001; // 1 to 6: what to print, and whether the card stops
enum LmErrorBehavior : uint32_t {
    lm_short_page_link_stops = 1,
    lm_no_page_link_stops = 2,
    lm_short_page_card_stops = 3, // the default
    lm_no_page_card_stops = 4,
    lm_full_page_link_stops = 5,
    lm_full_page_card_stops = 6
};

inline constexpr char lm_device[] = "/dev/lm";

// Start-up only. Before the first one reports only go to the console; the second one needs the data store.
int lmInit(); // 0, or -1 without memory
int lmInit2();

// The last reports of a level, the newest first: 50 errors, and the first 6 fatal ones. Null when there are fewer.
const LogRecord* lmHistory(uint32_t level, int number);

// For datastore/log/log.cpp: keeps a report. One that is fatal wakes the panic task; its own task must stop then.
void lmKeep(const LogRecord& record);

} // namespace vireo
