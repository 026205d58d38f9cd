#pragma once

// What captures frames for the devices of net/capture/capture.h: a fixed number of units, each with its filter and the frames that its
// reader has not fetched yet.

#include "net/capture/capture.h"
#include "net/drivers/mux.h"

#include <deque>
#include <vector>

namespace vireo {

struct BpfUnit {
    int buffer_size = 0;
    bool is_open = false;
    MuxBinding* binding = nullptr;
    CaptureFilter filter;
    std::deque<std::vector<uint8_t>> records;
    size_t bytes_waiting = 0;
    Semaphore* arrived = nullptr;
    std::function<void()> wake; // whoever waits with `select`
};

struct BpfDevice {
    std::vector<BpfUnit> units;
};

inline constexpr int error_no_capture_driver = 0xC0001;

// Null, with `errno` error_no_capture_driver before `bpfDrv`, or when there are no units or no memory.
BpfDevice* ztBpfDevCreate(const char* name, int units, int buffer_size);
int ztBpfDevDelete(BpfDevice* device); // 0; -1 before `bpfDrv`

// Null when there is no such unit or it is open already.
BpfUnit* bpfOpen(BpfDevice* device, int unit, std::function<void()> wake);
int bpfClose(BpfUnit* unit);
int bpfRead(BpfUnit* unit, void* buffer, int length); // the record's length; -1: the unit was closed meanwhile
int bpfWrite(BpfUnit* unit, const void* frame, int length);  // a whole frame: its length, or -1
int bpfIoctl(BpfUnit* unit, int request, intptr_t argument); // 0 or -1
inline bool bpfHasFrames(const BpfUnit* unit) {
    return !unit->records.empty();
}

} // namespace vireo
