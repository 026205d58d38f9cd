#pragma once

// Self tests by name. A module registers a routine, or a key that it follows and runs its test for; anybody starts the test by
// that name and reads what it says:
//
//     moduleTestRegister("printer link", testPrinterLink);            void testPrinterLink() {
//     moduleTestStart("printer link");                                    moduleTestLog("printer link", "%d channels", n);
//     for (char text[300]; moduleTestRead(text, sizeof text) > 0;)    }
//         page += text;
//
// Before start-up has made the registry, and in a product without one, every call fails or does nothing.

#include "datastore/log/log.h"
#include "settings/key.h"

namespace vireo {

inline constexpr int module_test_refused = int(0x80000000);
inline constexpr int module_test_message = 300; // the largest piece of output, with its terminator

// A name has at most 17 characters; the rest is cut. 0, or module_test_refused for a null name or one that is taken. The
// routine may be null and the key 0: then the name is only remembered.
int moduleTestRegister(const char* name, ModuleTest test, Key key = 0);

struct ModuleTestEntry {
    char name[18] = "";
    ModuleTest test = nullptr;
    Key key = 0;
};
const ModuleTestEntry* moduleTestInfoLookUp(const char* name); // null when there is none

// Goes through those that can be started: the first one, then the next after each. Copies its name, "" at the end.
const ModuleTestEntry* moduleTestInfo(bool first, char name[18]);

// Runs the test whose name stands in front of the first comma, and returns two ticks after it did. A test that is started
// through a key has only these two ticks to say something.
void moduleTestStart(const char* text);

// For tests: output for whoever started them. Never waits; dropped when no test runs or 400 pieces lie unread.
void moduleTestLog(const char* name, const char* format, ...) __attribute__((format(printf, 2, 3)));

// The next piece without its last line feed: its length with the terminator, 0 when there is none, -1 for a buffer that is too small.
int moduleTestRead(char* buffer, int size);

int vireo_modtestinit(); // start-up only: 0, or -1 without memory

} // namespace vireo
