#pragma once

// What tasks say to an open printer channel besides reading and writing, and the errors that they get. How a job
// goes stands in printerlink/hlio.h.

namespace vireo {

// Flags of `open`
inline constexpr int hlio_zero_copy = 0x10; // reads give buffer chains
inline constexpr int hlio_exclusive = 0x20; // for one job after the other, and nobody else may open it
inline constexpr int hlio_sole = 0x40;      // fails when somebody else has it open

// Kinds of `hlio_flush`. With each of them the printer gets at once what there is, and then
inline constexpr int flush_and_print = 1;   // prints what it has
inline constexpr int flush_and_confirm = 2; // says that it has it: reads end with `error_job_flushed`
inline constexpr int flush_and_accept = 3;  // says that it takes the job: `error_job_accepted`
inline constexpr int flush_now = 4;         // goes on

// Control commands. Those with bit 0x1000 may come before the job starts and are kept until then.
inline constexpr int hlio_bytes_readable = 1, hlio_bytes_writable = 0x0C;
inline constexpr int hlio_flush = 0xA2, hlio_end_of_job = 0xA3, hlio_break_off = 0xA4;
inline constexpr int hlio_job_value = 0x111, hlio_free_writes = 0x20F;
inline constexpr int hlio_write_chain = 0x500;     // argument: ZbufRequest
inline constexpr int hlio_read_chain = 0x1501;     // argument: int, gets the length; returns the chain
inline constexpr int hlio_start_accepted = 0x1104; // holds the job until the printer has accepted it
inline constexpr int hlio_set_job = 0x1105, hlio_get_job = 0x1106, hlio_job_type = 0x1112;
inline constexpr int hlio_set_write_size = 0x1200, hlio_set_read_size = 0x1202,
                     hlio_set_channel_read_size = 0x1204;
inline constexpr int hlio_bind_channel = 0x1206, hlio_most_writes = 0x1208, hlio_hold_channel = 0x120E;
inline constexpr int hlio_coalesce = 0x1210, hlio_coalesce_size = 0x1211;
inline constexpr int hlio_get_write_size = 0x2201, hlio_get_read_size = 0x2203,
                     hlio_get_channel_read_size = 0x2205;
inline constexpr int hlio_saved_error = 0x2207, hlio_datagram_words = 0x220C, hlio_datagram_state = 0x220D;
inline constexpr int hlio_deferrable = 0x1000;

// Errors that tasks see in `errno`, and requests in their status
inline constexpr int error_not_transferring_read = 0x031F0003;
inline constexpr int error_null_read = 0x031F0004;
inline constexpr int error_no_data = 0x031F0005;
inline constexpr int error_zero_copy_handle = 0x031F0006;
inline constexpr int error_null_write = 0x031F0008;
inline constexpr int error_not_transferring = 0x031F0009;
inline constexpr int error_not_transferring_chain = 0x031F000A;
inline constexpr int error_null_chain_read = 0x031F000B;
inline constexpr int error_not_transferring_chain_read = 0x031F000C;
inline constexpr int error_no_chain_data = 0x031F000D;
inline constexpr int error_read_without_chain = 0x031F000E;
inline constexpr int error_channel_name = 0x031F000F;
inline constexpr int error_too_many_writes = 0x031F0010;
inline constexpr int error_null_chain_write = 0x031F0011;
inline constexpr int error_held_exclusively = 0x031F0012;
inline constexpr int error_not_exclusive = 0x031F0013;
inline constexpr int error_chain_too_long = 0x031F0014;
inline constexpr int error_not_active = 0x031F0015;
inline constexpr int error_no_channel = 0x031F0016;
inline constexpr int error_not_sole = 0x031F0017;
inline constexpr int error_job_finished = 0x031FAAA1; // the printer's job status, in place of data
inline constexpr int error_job_flushed = 0x031FAAA2;
inline constexpr int error_job_accepted = 0x031FAAA3;
inline constexpr int error_channel_reset = 0x031FAAA5;
inline constexpr int error_no_such_service = 0x031FAAA7;
inline constexpr int error_no_such_channel = 0x031FAAA8;
inline constexpr int error_not_bound = 0x031FAAAB;

} // namespace vireo
