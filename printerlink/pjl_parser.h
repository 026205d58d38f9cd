#pragma once

// Finds what a printer says in its job language (PJL) in data from its back channel. A message begins with
// "@PJL " and ends with a form feed; one that is cut off at the end of the data is incomplete, and the caller
// keeps it for the next read.
//
// The data needs no terminator. Where a position is given, null means that nothing was found.

namespace vireo {

inline constexpr int error_pjl_incomplete = 0x033F0001; // with -1; the position is where the message begins
inline constexpr int error_pjl_name_too_long = 0x033F0002;

// The first place where the text occurs. Always 0.
int pjlParseForString(const char* data, const char* text, int length, const char** position);

// The keyword in a complete message: 0, also when there is none; or -1.
int pjlParseForKeyword(const char* data, const char* keyword, int length, const char** position);

enum PjlKeyword { pjl_none = 0, pjl_job_status = 1, pjl_page_count = 2, pjl_tray_name = 3, pjl_echo = 4 };
int isValidKeyword(const char* position, int* kind, int left); // 1 when one of them stands there
int pjlParseForAnyKeyword(const char* data, int length, const char** position, int* kind);

// Whether the printer says that the job of this name has ended: 1 or 0; -1 when the message is incomplete.
int pjlParseForEOJName(const char* data, int length, const char* name);

// The name of whatever job has ended: 1, 0 or -1. `name_size` counts the terminator; it is also set when the
// buffer is too small. `message_end` is the message's form feed.
int pjlParseForAnyEOJName(const char* data, int length, char* name, int size, int* name_size,
                          const char** message_end);

// The printer's answer to a question for its page count: 1, 0 or -1. `message_end` is behind the message.
int pjlParseForINFOPagecnt(const char* data, int length, unsigned* total, unsigned* colour,
                           const char** message_end);

// The line of a print job that chooses the output bin: 1 or 0.
int pjlParseForSETOutbin(const char* data, int length, const char** position, int* line_length);

} // namespace vireo
