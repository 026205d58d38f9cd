#pragma once

// What the controllers compute about a frame in passing, to save their drivers the work.

#include "board/ethernet/frame_queue.h"

namespace ethernet {

// The sum of the big-endian 16-bit words, with the carries added in; an odd last byte counts as the high half of a word.
uint16_t onesSum(Frame bytes);

// The check sequence of the address alone, most significant bit first: some bits of it choose the bit of the multicast
// filter that lets the address in.
uint32_t addressHash(const uint8_t* address);

inline bool isBroadcast(Frame frame) {
    return std::memcmp(frame.data(), "\xFF\xFF\xFF\xFF\xFF\xFF", address_size) == 0;
}
inline bool isMulticast(Frame frame) {
    return frame[0] & 1;
}

// What an IPv4 frame says about itself: whether its header, TCP and UDP checksums are right. A part of a larger packet cannot
// be judged, so it counts as failed: then somebody will look at the whole.
struct Verdict {
    enum Protocol { not_ip, tcp, udp, other_ip } protocol = not_ip;
    bool header_failed = false, payload_failed = false;
};
Verdict judge(Frame frame);

} // namespace ethernet
