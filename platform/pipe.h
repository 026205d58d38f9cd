#pragma once

// Named pipes of messages. After `pipeDevCreate` every `open` of the name gives a descriptor on which a `write` queues
// one message and a `read` takes one; `select` works on both ends, and `fio_no_wait` makes them return at once.

namespace vireo {

int pipeDevCreate(const char* name, int messages, int largest_message); // -1 when a device has just that name
int pipeDevDelete(const char* name, bool force);

} // namespace vireo
