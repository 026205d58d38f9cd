#pragma once

// How calls say that they failed: they answer -1 and leave the reason in `errno`; 0 or more is success. Where they answer
// something else (a pointer, a flag, a `Result`), the header says what stands for failure.
//
// The error numbers are the system's own: the host's differ, and only the adapter files translate.

#include <cerrno> // errno itself, one for each thread

namespace vireo {

// The way out of a function that fails: `return fail(error_no_entry);`
template<class Result = int>
Result fail(int error, Result result = -1) {
    errno = error;
    return result;
}

// Input and output
inline constexpr int error_no_entry = 2;
inline constexpr int error_no_such_process = 3; // also: the message queue is being deleted
inline constexpr int error_interrupted = 4;
inline constexpr int error_io = 5;
inline constexpr int error_bad_descriptor = 9;
inline constexpr int error_again = 11;
inline constexpr int error_no_memory = 12;
inline constexpr int error_access = 13;
inline constexpr int error_fault = 14;
inline constexpr int error_not_empty = 15;
inline constexpr int error_busy = 16;
inline constexpr int error_exists = 17;
inline constexpr int error_not_directory = 20;
inline constexpr int error_invalid = 22;
inline constexpr int error_too_many_files = 24;
inline constexpr int error_name_too_long = 26;
inline constexpr int error_no_space = 28;
inline constexpr int error_broken_pipe = 32;
inline constexpr int error_unsupported = 35;

// Sockets
inline constexpr int error_message_too_long = 36;
inline constexpr int error_protocol_unsupported = 43;
inline constexpr int error_not_supported = 45;
inline constexpr int error_family_unsupported = 47; // also: this family's stack is switched off
inline constexpr int error_address_in_use = 48;
inline constexpr int error_address_not_available = 49;
inline constexpr int error_network_down = 50;
inline constexpr int error_network_unreachable = 51;
inline constexpr int error_connection_aborted = 53;
inline constexpr int error_connection_reset = 54;
inline constexpr int error_no_buffers = 55;
inline constexpr int error_connected = 56;
inline constexpr int error_not_connected = 57;
inline constexpr int error_timed_out = 60;
inline constexpr int error_connection_refused = 61;
inline constexpr int error_no_route = 65;
inline constexpr int error_in_progress = 68;
inline constexpr int error_already = 69;
inline constexpr int error_would_block = 70;

// Semaphores and queues
inline constexpr int error_semaphore_invalid = 0x3D0001;
inline constexpr int error_semaphore_deleted = 0x3D0003;
inline constexpr int error_time_out = 0x3D0004;

// Devices
inline constexpr int error_no_device = 0xD00DE;
inline constexpr int error_driver_not_installed = 0x031A0001;

} // namespace vireo
