#pragma once

// I/O request packets: what the printer device asks of the channels behind it. The device makes one for each
// operation of a task and hands it to the channel's handler, which completes it at once or later.

#include "net/zbuf.h"
#include "printerlink/fifo.h"

#include <cstdint>

namespace vireo {

class HlioHandleInfo;

enum class IrpCode : uint16_t {
    open = 0,  // the handle's job is the next on the channel
    start = 1, // the printer may be told
    end_of_job = 2,
    broken_off = 3, // the end of a job that is not whole
    close = 4,
    control = 0x10,
    flush = 0x11, // parameter: the kind
    read_chain = 0x20,
    write_chain = 0x21,
    read = 0x30,
    write = 0x31,
    release_buffer = 0x100, // of a finished read
    read_credit = 0x200,    // parameter 2: `argument` reads may wait from now on
};

inline constexpr int flush_kind_1 = 1, flush_kind_2 = 2, flush_kind_3 = 3,
                     flush_now = 4; // gives the printer what there is, without an action

struct Irp {
    static constexpr uint32_t valid = 0x315;

    Irp* next = nullptr;
    IrpCode code = IrpCode::open;
    intptr_t parameter = 0, argument = 0; // of a control request: command and argument
    uint32_t job = 0;                     // of the handle; in a finished read the value that the printer gave
    ZbufId chain = 0;                     // to write, or what was read
    Packet* collected = nullptr;          // while a read into a chain goes on
    const Packet* at = nullptr;           // while a chain is written: the next bytes
    uint32_t at_offset = 0;
    uint8_t* data = nullptr;
    uint32_t length = 0, consumed = 0;
    uint32_t status = 0; // 0, or an error code
    int result = 0;      // of a control request, and of `start`: the largest write
    uint32_t channel = 0;
    HlioHandleInfo* handle = nullptr;
    uint32_t guard = valid;
};
using IrpQueue = Fifo<Irp>;

// Whoever issued a request hears here that it is complete, and owns it again.
class IrpIssuer {
public:
    virtual ~IrpIssuer() = default;
    virtual void irpCompleted(Irp* irp) = 0;
};

// What handles the requests of a channel.
class Backplane {
public:
    virtual ~Backplane() = default;

    // Returns the request when it is complete already; null: the issuer hears of it later. Called with the task
    // lock held.
    virtual Irp* handleIrp(Irp* irp) = 0;
};

// Channels as the device names them: the top bits tell their kind.
inline constexpr uint32_t datagram_channel_bit = 0x80000000, mapped_channel_bit = 0x10000000;
inline constexpr uint32_t mapped_kind_mask = 0x1F000000;
inline constexpr uint32_t channel_lookup_by_name = 0x11000000, channel_lookup_by_id = 0x12000000,
                          channel_generic = 0x13000000, // and 1 to 6
    channel_scan = 0x14000000, channel_menu = 0x15000000, channel_config = 0x16000000;
inline constexpr uint32_t channel_xip_control = 0x8100000A, channel_xip_datagram = 0x82000000, // and the number
    channel_pml_request = 0x83000080, channel_pml_trap = 0x84000080;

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

// Flags of `open`
inline constexpr int hlio_zero_copy = 0x10, hlio_exclusive = 0x20, hlio_sole = 0x40;

} // namespace vireo
