#pragma once

// The LPD queues as people configure them: ten named queues, each with a way to treat its jobs and with strings that the printer
// gets before and after each job. The strings are kept in a table of their own, by name.
//
// Front ends change the tables in sessions (datastore/tm.h), entry by entry. What a session refuses says why: the codes below.

#include "datastore/tm.h"
#include "settings/printing.h"

#include <string>
#include <string_view>

namespace vireo {

enum eQProcessingType : uint32_t { queue_raw = 0, queue_text = 1, queue_auto = 2, queue_binary_postscript = 3 };

struct LpdQueue {
    char name[33];   // empty in a free entry. The first four queues are built in
    char before[33]; // names of strings, joined by "+"
    char after[33];
    uint8_t reserved;
    uint32_t type; // eQProcessingType
};
static_assert(sizeof(LpdQueue) == 104);

// As it is kept, and in texts: a backslash with two hexadecimal digits stands for any byte.
struct LpdString {
    char name[33];
    char value[81];
};
static_assert(sizeof(LpdString) == 114);

// As sessions take it and front ends show it.
struct LpdStringText {
    char name[33];
    char text[241];
};
static_assert(sizeof(LpdStringText) == 274);

inline constexpr int lpd_queue_count = 10, lpd_string_count = 8, built_in_queues = 4;

enum LpdQueueError : int {
    lpd_no_name = -100,
    lpd_not_found = -101,
    lpd_name_exists = -102,
    lpd_no_such_reference = -103, // a string or queue that the value names
    lpd_string_is_sent = -104,    // by a queue, so that it cannot go
    lpd_is_default_queue = -107,  // which cannot be deleted
    lpd_no_default_queue = -108,
    lpd_is_built_in = -109,
    lpd_bad_queue_name = -110,
    lpd_bad_string_name = -111
};

int lpdReason(int refusal, Key table); // as a text for people

int lpd_keepQueues(); // start-up only: the keys; 0, or -1
void lpdRegisterTMObjects();

// -------------------------------------------------------------------------------------------------------------- looking up

// A queue by the name that a client gives. Upper and lower case are one, the beginning of a name is enough, and a digit at the end
// other than 0 is the printer's port. 0, lpd_no_name or lpd_not_found; the port is 1 where there is no other.
int lpd_printFindQueue(const char* name, LpdQueue* queue, int* printer_port);
int lpd_printFindQString(const char* name, LpdStringText* string);

// The same with what a session has changed; 0 stands for one that changes nothing. The results may be null.
int loam_printFindQueue(TmSession session, const char* name, LpdQueue* queue = nullptr,
                        int* printer_port = nullptr);
int loam_printFindQString(TmSession session, const char* name, LpdStringText* string = nullptr);

bool lpdIsStringSent(TmSession session, std::string_view name); // by a queue

// One entry as front ends show it: an LpdStringText, an LpdQueue or the default queue's name. 0, or 0x80000000.
int lpdQgetValue(Key key, void* buffer, int size, int index);

// ---------------------------------------------------------------------------------------------------------------- strings

// These return the text's length without its terminator; `size` counts it.
int loam_ConvertCharToQStr(const char* stored, char* text, int size); // other bytes as backslash and digits
int loam_ConvertQStrToChar(const char* text, char* bytes, int size);  // and back, for the printer
int loam_DisplayQStrToWebUI(const char* text, char* out, int size);

std::string lpdStringBytes(const char* names); // what the printer gets for "HDR+FTR"

int validateLpdEntry(const char* text); // 0 when it has letters, digits and spaces only, else -1

} // namespace vireo
