#pragma once

// I/O request packets: what the printer device asks of the channels behind it. The device makes one for each
// operation of a task and hands it to the channel's handler, which completes it at once or later.

#include "buffers/zbuf.h"
#include "printerlink/fifo.h"
#include "printerlink/hlio_control.h"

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

    // Does what the requests so far need, as far as it can be done now. The task that made them calls this with the task lock held,
    // so that no other has to be woken for them.
    virtual void serveRequests() = 0;
};

// Channels as the device names them: the top bits tell their kind.
inline constexpr uint32_t datagram_channel_bit = 0x80000000, mapped_channel_bit = 0x10000000;
inline constexpr uint32_t mapped_kind_mask = 0x1F000000;
inline constexpr uint32_t channel_lookup_by_name = 0x11000000;
inline constexpr uint32_t channel_lookup_by_id = 0x12000000;
inline constexpr uint32_t channel_generic = 0x13000000; // and 1 to 6
inline constexpr uint32_t channel_scan = 0x14000000;
inline constexpr uint32_t channel_menu = 0x15000000;
inline constexpr uint32_t channel_config = 0x16000000;
inline constexpr uint32_t channel_xip_control = 0x8100000A;
inline constexpr uint32_t channel_xip_datagram = 0x82000000; // and the number
inline constexpr uint32_t channel_pml_request = 0x83000080;
inline constexpr uint32_t channel_pml_trap = 0x84000080;

} // namespace vireo
