#pragma once

// Zero-copy buffer chains: data that goes from a socket to a printer channel, or the other way, without being
// copied. A chain is named by one word; whoever holds it last deletes it. A stale or zero name is refused.

#include "buffers/packet.h"

namespace vireo {

using ZbufId = uint32_t; // 0: none

// What the control requests take that hand a chain to a device.
struct ZbufRequest {
    ZbufId chain = 0;
    int length = 0;
};

ZbufId zbufCreate();          // 0 when there are too many
int zbufDelete(ZbufId chain); // 0, or -1 when there is no such chain
int zbufLength(ZbufId chain); // bytes, or -1

// A place in a chain is a buffer of it (null: the first) and an offset from there. Inserting in the middle
// keeps what was behind. Returns the buffer that now shows the data; null when it fails.
const Packet* zbufInsertCopy(ZbufId chain, const Packet* position, int offset, const void* data, int length);

// The number of bytes copied, fewer when the chain ends before, or -1.
int zbufExtractCopy(ZbufId chain, const Packet* position, int offset, void* buffer, int length);

// Takes bytes off the front, at most all there are.
void zbufCut(ZbufId chain, int length);

// The chain's bytes where they lie, buffer by buffer: follow `next`. Null for an empty chain. They may lie
// outside the card's heap, so a device cannot be pointed at them.
const Packet* zbufData(ZbufId chain);

// Makes a chain of a packet, or takes the packet out of a chain, which is then gone. 0 or null when it fails;
// the packet then stays the caller's.
ZbufId zbufOfPacket(Packet* packet);
Packet* zbufTake(ZbufId chain);

// Receives what is there, at most `*length` bytes, and sets `*length`: 0 when the other side has ended, -1 with
// `errno` when it fails. The chain is 0 in both cases.
ZbufId zbufSockRecv(int descriptor, int flags, int* length);

// Sends the first `length` bytes of the chain and cuts off what was sent; a chain of which nothing is left is
// deleted. Returns how many bytes went, or -1 with `errno`; the chain is then as it was.
int zbufSockSend(int descriptor, ZbufId chain, int length, int flags);

} // namespace vireo
