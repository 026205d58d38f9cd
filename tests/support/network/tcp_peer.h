#pragma once

// The other end of a TCP connection, on a test wire: a small and quick one that loses nothing and is never lost
// anything. For measuring the card with, and for tests that want to see each segment.

#include "tests/support/network/frames.h"
#include "tests/support/network/wire_port.h"

namespace vireo {

class TcpPeer {
public:
    // `station` and `address` are the card's.
    TcpPeer(ethernet::TestWire& wire, const uint8_t* station, uint32_t address, uint16_t port);

    bool connect();
    void send(int64_t bytes);    // until the card has confirmed it, but for the last segment
    void receive(int64_t bytes); // until that much has come
    bool end();                  // says that nothing more comes, and waits until the card has said so, too
    void close();

private:
    static constexpr int mss = 1460, scale = 3;
    ethernet::TestWire::Peer peer_;
    uint32_t address_;
    Bytes frame_; // with room for a whole segment; only what changes is written anew
    uint32_t data_sum_ = 0;
    uint32_t sent_ = 1, confirmed_ = 1, window_ = 0, card_scale_ = 0; // our bytes
    uint32_t expected_ = 0;                                           // the card's
    int64_t received_ = 0;
    int unconfirmed_ = 0;
    bool card_ended_ = false;

    void segment(uint8_t flags, int length, const Bytes& options = {});
    bool take(int ticks); // one frame from the card; false when none came
};

} // namespace vireo
