#pragma once

// A buffer chain (buffers/zbuf.h) on its way through a service, or a control request in its place. It is a note about the chain,
// not its owner: whoever holds the chain last deletes it.

#include "buffers/zbuf.h"
#include "printerlink/hlio_control.h"

namespace vireo {

class ZBuffer {
public:
    ZBuffer() = default;
    ZBuffer(const void* data, int length); // a chain of a copy; the id is 0 if it fails. Set the size yourself

    ZbufId getId() const { return id_; }
    int getSize() const { return size_; }
    void setSize(int size) { size_ = size; }
    int getIocReq() const { return request_; }
    void setIocReq(int request) { request_ = request; }
    intptr_t getIocArg() const { return argument_; }
    void setIocArg(intptr_t argument) { argument_ = argument; }

    bool empty() const { return size_ == 0 && request_ == 0; }
    bool endOfJob() const { return request_ == hlio_end_of_job; }
    void clear() { *this = {}; }

private:
    ZbufId id_ = 0;
    int size_ = 0;
    int request_ = 0;
    intptr_t argument_ = 0;
};

} // namespace vireo
