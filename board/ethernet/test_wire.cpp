#include "board/ethernet/test_wire.h"

#include <algorithm>

namespace ethernet {

bool TestWire::send(Frame frame) {
    assert((kernel::inInterrupt() || kernel::lockState() == kernel::Lock::processor) &&
           "drivers lock interrupts around each register access, or a peer would run in the middle of it");
    if (std::any_of(peers_.begin(), peers_.end(), [](const Peer* peer) { return peer->frames_.full(); }))
        return false;
    for (Peer* peer : peers_)
        peer->put(frame);
    return true;
}

TestWire::Peer::Peer(TestWire& wire) : wire_(wire) {
    wire.peers_.push_back(this);
}

TestWire::Peer::~Peer() {
    std::erase(wire_.peers_, this);
    wire_.jack_.call(); // the card may have waited for this one
}

void TestWire::Peer::send(Frame frame) {
    wire_.jack_.deliver(frame);
    for (Peer* peer : wire_.peers_)
        if (peer != this) peer->put(frame);
}

std::vector<uint8_t> TestWire::Peer::receive(int ticks) {
    std::vector<uint8_t> copy;
    receive([&](Frame frame) { copy.assign(frame.begin(), frame.end()); }, ticks);
    return copy;
}

void TestWire::Peer::put(Frame frame) {
    if (frames_.put(frame)) arrived_.signal();
}

void TestWire::Peer::drop() {
    const bool was_full = frames_.full();
    frames_.drop();
    if (was_full) wire_.jack_.call();
}

} // namespace ethernet
