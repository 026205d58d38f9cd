#pragma once

// A report as the log remembers it, and the forms in which people read it.

#include "datastore/log/log.h"
#include "platform/bounded_text.h"
#include "platform/task.h"

namespace vireo {

inline constexpr size_t longest_log_text = 699;

struct LogRecord {
    uint32_t level = 0;
    LogCode code = 0;
    uint32_t module = 0, sub_code = 0;
    int cause = 0, line = 0;
    const char* file = nullptr; // without its folders
    int error_number = 0;       // the caller's `errno`
    uint32_t seconds = 0;       // since the start
    TaskId task = 0;
    char task_name[32] = "";
    int priority = 0;
    char text[longest_log_text + 1] = "";

    uint32_t errorWord() const { return (code >> 24 << 8) + static_cast<uint32_t>(cause); }
};

// One line for the console, whatever the text holds: what is no printable character becomes a space, and several of
// them become one.
void printLine(BoundedText& out, const LogRecord& record);

void printBanner(BoundedText& out, const LogRecord& record);
void printRecord(BoundedText& out, const LogRecord& record);

// Memory as people look at it: 16 bytes to a line, as numbers and as characters. A negative length shows the bytes up to and
// including the address. Memory that cannot be read is said to be so.
void formatMem(BoundedText& out, const void* address, int length);

// The first 16 bytes at each address.
void dumpArgs(BoundedText& out, std::initializer_list<const void*> addresses);

} // namespace vireo
