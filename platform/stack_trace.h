#pragma once

// Where tasks are: the calls that led each of them to where it waits.

namespace vireo {

// The console's "tt": a thread's number with a leading "-", or without.
void ezt_show_strace(const char* text);
void showAllStackTraces();

// The kernel debugger's command: asks for the thread's number.
int ezt_cmd_show_trace();

} // namespace vireo
