#pragma once

// An open printer channel, as the device keeps it.

#include "platform/device.h"
#include "printerlink/irp.h"

#include <cerrno>
#include <cstdint>

namespace vireo {

struct BpInfo;

class HlioHandleInfo final : public VxwDeviceContext {
public:
    enum class State {
        opened = 1,   // not in line yet
        waiting,      // in line behind another handle
        active,       // it has the channel, which opens the job
        starting,     // the printer may be told
        transferring, // data flows
        finishing,    // the end of the job was sent
        failed,       // every later operation reports the saved error
        closed = 9    // destroyed when its last request has come back
    };

    using VxwDeviceContext::VxwDeviceContext;

    State state = State::opened;
    BpInfo* channel = nullptr;
    bool job_open = false; // the channel has a job of this handle that has no end yet
    bool zero_copy = false;
    uint32_t job = 0;
    uint32_t job_value = 0; // what the printer calls it
    uint32_t saved_error = 0;
    uint32_t reads = 0, writes = 0, others = 0; // requests under way
    uint32_t most_reads = 2, most_writes = 2;
    uint32_t read_limit = ~0u;
    IrpQueue deferred;  // control requests that wait for the job
    IrpQueue completed; // reads, of which the first may be half consumed

    bool canRead() const { return state == State::transferring || state == State::finishing; }
    bool canWrite() const { return state == State::transferring && writes < most_writes; }
};

inline HlioHandleInfo& handleOf(VxwDeviceContext* context) {
    return *static_cast<HlioHandleInfo*>(context);
}

// For results of device operations.
inline int fails(uint32_t error) {
    errno = int(error);
    return -1;
}

} // namespace vireo
